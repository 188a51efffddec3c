/*
 * Checks `pack` and `unpack` on real files: the round trip, a bundle without an environment,
 * failed saves and damaged input. Each test calls `setUp`, which gives it a temporary folder of
 * its own, so that leftovers can be seen.
 */
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchFolder } from '../tests/support/scratch'
import { pack, tempEnvPath, unpack } from './bundle'

const MANIFEST = '{"name":"Größe 🌍"}'
const ENVIRONMENT = randomBytes(300_000)

afterEach(() => vi.unstubAllEnvs())

function setUp() {
  const temp = scratchFolder()
  const folder = scratchFolder()
  // Has to come before `tempEnvPath`, which asks `tmpdir()` for the folder when it is called.
  vi.stubEnv('TMPDIR', temp)
  const env = tempEnvPath()
  writeFileSync(env, ENVIRONMENT)
  return { temp, folder, env, bundle: join(folder, 'a.tervikproj') }
}

test('what is packed comes back, each time in a new folder', async () => {
  const { env, bundle } = setUp()
  await pack(bundle, MANIFEST, env)
  expect(existsSync(env)).toBe(false)
  const [first, second] = [await unpack(bundle), await unpack(bundle)]
  expect(first.projectJson).toBe(MANIFEST)
  expect(first.envRDataPath).toMatch(/tervik-proj-\w{6}.environment\.RData$/)
  expect(first.envRDataPath).not.toBe(second.envRDataPath)
  expect(readFileSync(first.envRDataPath ?? '').equals(ENVIRONMENT)).toBe(true)
})

test.each([null, '/never/written.RData'])('with the environment %s the manifest is packed alone', async (env) => {
  const { bundle } = setUp()
  await pack(bundle, MANIFEST, env)
  expect(await unpack(bundle)).toEqual({ projectJson: MANIFEST, envRDataPath: null })
})

test('a failed pack keeps the old bundle and the environment file', async () => {
  const { env, bundle, folder, temp } = setUp()
  await pack(bundle, MANIFEST, null)
  // `temp` is a folder, which can't be added to the archive as a file, so the save fails while the
  // archive is being made.
  await expect(pack(bundle, '{}', temp)).rejects.toThrow('not a file')
  await expect(pack(join(folder, 'no', 'b.tervikproj'), '{}', env)).rejects.toThrow('ENOENT')
  expect((await unpack(bundle)).projectJson).toBe(MANIFEST)
  expect([readdirSync(folder), existsSync(env)]).toEqual([['a.tervikproj'], true])
})

test('a damaged bundle and a file that is none are refused', async () => {
  const { env, bundle, temp } = setUp()
  await expect(unpack(env)).rejects.toThrow(/zip/i)
  await pack(bundle, MANIFEST, env)
  // The environment is stored uncompressed and fills 300,000 bytes, so these 100 zeros fall inside
  // its data. The zip structure stays readable and only the checksum can tell.
  writeFileSync(bundle, readFileSync(bundle).fill(0, 100_000, 100_100))
  await expect(unpack(bundle)).rejects.toThrow('damaged')
  expect(readdirSync(temp)).toEqual([])
})
