/*
 * Tests how R programs are found and asked for their version. Scripts that print a fixed text act
 * as `Rscript`, except in the first test, which needs a real R on the machine.
 */
import { symlinkSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchFolder } from '../tests/support/scratch'
import { detectRInstallations, getRVersion, rCandidates } from './r-installations'

afterEach(() => vi.unstubAllEnvs())

test('finds the R that runs these tests', async () => {
  expect((await detectRInstallations(null))[0]?.version).toMatch(/version \d+\.\d+/)
})

// The text is cut after the version or its date, is accepted from the error output too, and is
// ignored when the program fails.
test.each([
  ['echo "R version 4.3.1 (2023-06-16) -- Beagle"', 'R version 4.3.1 (2023-06-16)'],
  ['echo "Rscript (R) version 4.2.2 (2022-11-10)"; echo more', 'Rscript (R) version 4.2.2 (2022-11-10)'],
  ['echo "R scripting front-end version 4.1.2" >&2', 'R scripting front-end version 4.1.2'],
  ['echo ignored; exit 1', 'Unknown version'],
])('the version of `%s`', async (script, version) => {
  expect(await getRVersion(join(scratchFolder({ Rscript: `#!/bin/sh\n${script}` }), 'Rscript'))).toBe(version)
})

test('lists each program once, a bare name by its real path, and nothing that cannot run', async () => {
  const folder = scratchFolder({ 'a/Rscript': '#!/bin/sh\necho A', 'b/real': '#!/bin/sh\necho B', 'notes.txt': 'text' })
  symlinkSync('a/Rscript', join(folder, 'link'))
  symlinkSync('real', join(folder, 'b/Rscript'))
  vi.stubEnv('PATH', join(folder, 'b') + delimiter + process.env.PATH)
  // `link` and `a/Rscript` are one program, listed under the path that came first. The bare name
  // is found in `b` through the `PATH` and resolves to `b/real`.
  const candidates = [...['link', 'missing', 'a/Rscript'].map((name) => join(folder, name)), 'Rscript']
  expect(await detectRInstallations(join(folder, 'notes.txt'), candidates)).toEqual([
    { path: join(folder, 'link'), version: 'A' },
    { path: join(folder, 'b/real'), version: 'B' },
  ])
})

test('on Windows each installed version has two places', () => {
  // The folder listing is passed in, so no Windows machine is needed.
  expect(rCandidates('win32', () => ['R-4.4.0'])).toEqual([
    'C:\\Program Files\\R\\R-4.4.0\\bin\\Rscript.exe',
    'C:\\Program Files\\R\\R-4.4.0\\bin\\x64\\Rscript.exe',
    'Rscript.exe',
  ])
})
