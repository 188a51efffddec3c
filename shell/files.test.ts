/*
 * Checks reading, replacing and listing on the real file system, with scratch folders filled from
 * a map of names to contents. Besides the usual results the tests look at what is left after a
 * failure, at links and file modes, and at writes that overlap.
 */
import { chmodSync, lstatSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { scratchFolder } from '../tests/support/scratch'
import { fileStat, readText, writeBinary, writeText } from './files'
import { listDirectory, scanTvik } from './folders'
import { replaceFile } from './replace-file'

/**
 * Root may write despite the permission bits, so the test of protected files can't work for it.
 * Where `getuid` doesn't exist, this is false.
 */
const isRoot = process.getuid?.() === 0

// The first text holds a real U+FFFD, so that character can't be taken as the sign of a failed
// decoding. In the second, 0xF6 can't start a UTF-8 sequence, and 0x80 must become the euro sign,
// where Latin-1 has a control character.
test.each([
  ['UTF-8', Buffer.from('Größe € \uFFFD 🌍'), 'Größe € \uFFFD 🌍'],
  ['Windows-1252', Buffer.from([0x47, 0x72, 0xf6, 0xdf, 0x65, 0x80, 0x93, 0x9c, 0x94, 0x9f]), 'Größe€“œ”Ÿ'],
])('reads %s', async (_, bytes, text) => {
  expect(await readText(join(scratchFolder({ 'a.R': bytes }), 'a.R'))).toBe(text)
})

test('a missing file has a status, and a failure names the path that was asked for', async () => {
  const path = join(scratchFolder(), 'no', 'a.R')
  expect(await fileStat(path)).toEqual({ exists: false, size: 0, mtimeMs: 0 })
  await expect(readText(path)).rejects.toThrow(path)
  await expect(writeText(path, '')).rejects.toThrow(path)
})

describe('writing', () => {
  test('a write that breaks off leaves the old file and nothing else', async () => {
    const folder = scratchFolder({ 'a.R': 'old' })
    // Fails after its first piece, when part of the new content has already been handed over.
    async function* breaksOff() {
      yield 'half of the n'
      throw new Error('disk full')
    }
    await expect(replaceFile(join(folder, 'a.R'), breaksOff)).rejects.toThrow('disk full')
    expect(readdirSync(folder)).toEqual(['a.R'])
    expect(readFileSync(join(folder, 'a.R'), 'utf8')).toBe('old')
  })

  test('goes through links, dangling ones too, and keeps the mode', async () => {
    const folder = scratchFolder({ 'real/a.R': 'old' })
    chmodSync(join(folder, 'real/a.R'), 0o660)
    // The target of `a.R` exists and that of `b.R` doesn't, so the second write has to create the
    // file behind the link.
    for (const name of ['a.R', 'b.R']) {
      symlinkSync(`real/${name}`, join(folder, name))
      await writeBinary(join(folder, name), btoa('new'))
      expect(lstatSync(join(folder, name)).isSymbolicLink()).toBe(true)
      expect(readFileSync(join(folder, 'real', name), 'utf8')).toBe('new')
    }
    expect(statSync(join(folder, 'real/a.R')).mode & 0o777).toBe(0o660)
  })

  test('the last of several writes wins, however small it is', async () => {
    const path = join(scratchFolder(), 'a.json')
    // If both ran side by side, the 20 million characters would probably finish after the four of
    // 'last' and replace them.
    await Promise.all([writeText(path, 'x'.repeat(20_000_000)), writeText(path, 'last')])
    expect((await fileStat(path)).size).toBe(4)
  })

  test.skipIf(isRoot)('respects a protected file, and writes in place in a protected folder', async () => {
    const folder = scratchFolder({ 'locked.R': 'old', 'open.R': 'old' })
    chmodSync(join(folder, 'locked.R'), 0o444)
    await expect(writeText(join(folder, 'locked.R'), 'new')).rejects.toThrow('EACCES')
    // In a folder without write permission no file can be created or renamed, so only writing into
    // the existing file is left. The mode is put back even on failure, so that the folder can be
    // removed later.
    chmodSync(folder, 0o555)
    await writeText(join(folder, 'open.R'), 'new').finally(() => chmodSync(folder, 0o755))
    expect(await readText(join(folder, 'open.R'))).toBe('new')
  })
})

describe('folders', () => {
  test('the scan goes five levels down, past no skipped name and through no link', async () => {
    // The start folder has depth 0, so folder `5` is still read at depth 5 and folder `6` is not.
    const found = ['1/2/3/4/5/deep.tvik', 'Survey.TVIK']
    const missed = ['1/2/3/4/5/6/a.tvik', 'node_modules/a.tvik', 'build/a.tvik', '.git/a.tvik', '.a.tvik', 'a.csv']
    const folder = scratchFolder(Object.fromEntries([...found, ...missed].map((name) => [name, ''])))
    // Following this link would find `deep.tvik` a second time.
    symlinkSync('1/2', join(folder, 'link'))
    symlinkSync('Survey.TVIK', join(folder, 'link.tvik'))
    expect((await scanTvik(folder)).sort()).toEqual(found.map((name) => join(folder, name)))
  })

  test('a listing has folders first, then names without regard to case and accents', async () => {
    const folder = scratchFolder({ 'b.R': '', 'A.csv': '', '.Rhistory': '', 'zz/a': '', 'äb.R': '' })
    // 'ä' counts as 'a', which puts 'äb.R' before 'b.R'; by character code it would come last.
    expect((await listDirectory(folder)).map((entry) => entry.name)).toEqual(['zz', 'A.csv', 'äb.R', 'b.R'])
  })

  test.each(['', '/no/such/folder'])('"%s" holds nothing', async (folder) => {
    expect([await listDirectory(folder), await scanTvik(folder)]).toEqual([[], []])
  })
})
