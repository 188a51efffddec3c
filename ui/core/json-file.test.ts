/*
 * Runs the stores on real files in a temporary folder, through a stubbed bridge that reads and
 * writes with Node.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { createJsonFileStore } from './json-file'

const folder = mkdtempSync(join(tmpdir(), 'tervik-json-'))
afterAll(() => rmSync(folder, { recursive: true }))

// This must stand before the first read or write, because the store's module asks for the data
// path once and keeps the answer.
vi.stubGlobal('desktopBridge', {
  app: { getDataPath: async () => folder },
  file: { read: (path: string) => readFile(path, 'utf8'), write: writeFile },
})

test('merges made without waiting all reach the file, from whichever store', async () => {
  const [one, other] = [createJsonFileStore('theme.json', 'Theme'), createJsonFileStore('theme.json', 'Theme')]
  // Each merge reads the file within its turn in the path's queue, so the last theme wins and
  // `uiScale` survives.
  await Promise.all([one.merge({ theme: 'dark' }), other.merge({ uiScale: 1.25 }), one.merge({ theme: 'forest' })])
  expect(await one.read()).toEqual({ theme: 'forest', uiScale: 1.25 })
})

test('a broken file reads as empty and is replaced by the next merge', async () => {
  await writeFile(join(folder, 'broken.json'), '{')
  const store = createJsonFileStore('broken.json', 'Broken')
  expect(await store.read()).toEqual({})
  await store.merge({ a: 1 })
  expect(await readFile(join(folder, 'broken.json'), 'utf8')).toBe('{"a":1}')
})

test('a failed write is a warning, not a failure', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The folder is never made, so the write itself rejects.
  await createJsonFileStore('no-such-folder/a.json', 'Theme').write({})
  expect(warn).toHaveBeenCalledWith('[Theme] Failed to save:', expect.any(Error))
})
