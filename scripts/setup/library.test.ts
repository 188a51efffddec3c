/*
 * Installs a package from a throwaway, file-based CRAN and checks which dependencies the set-up
 * script replaces. R first puts verbs and nouns 1.0 into a library, then builds the newer sources
 * into a repository. library.R installs tale from there, and a fresh R loads the result to show
 * which versions ended up in use.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runR } from '../../tests/support/r'
import { scratchFolder } from '../../tests/support/scratch'

/** The sources of a package with one function for each of the `values`. */
const sources = (place: string, version: string, values: Record<string, string>, imports = '') => ({
  [`${place}/DESCRIPTION`]: `Package: ${place.slice(4)}\nVersion: ${version}\n${imports && `Imports: ${imports}\n`}`,
  [`${place}/NAMESPACE`]: `${imports && `import(${imports})\n`}export(${Object.keys(values).join(', ')})\n`,
  [`${place}/R/all.R`]: Object.entries(values)
    .map(([name, value]) => `${name} <- function() ${value}\n`)
    .join(''),
})

test('a package that a new one finds too old is renewed, and no other', { timeout: 120_000 }, async () => {
  // The last entry overrides the NAMESPACE that sources() made for talk. Its importFrom asks for
  // two, which verbs 1.0 lacks, so talk can't load until verbs is renewed.
  const folder = scratchFolder({
    ...sources('old/verbs', '1.0', { one: '1' }),
    ...sources('old/nouns', '1.0', { noun: '1' }),
    ...sources('new/verbs', '2.0', { one: '1', two: '2' }),
    ...sources('new/nouns', '2.0', { noun: '2' }),
    ...sources('new/talk', '1.0', { say: 'two() + noun()' }, 'verbs, nouns'),
    ...sources('new/tale', '1.0', { tell: 'say()' }, 'talk'),
    'new/talk/NAMESPACE': 'importFrom(verbs, two)\nimportFrom(nouns, noun)\nexport(say)\n',
  })
  await runR(
    `run <- function(...) stopifnot(system2(file.path(R.home("bin"), "R"), c("CMD", ...), stdout = FALSE, stderr = FALSE) == 0)
    dir.create("library")
    run("INSTALL", "-l", "library", "old/verbs", "old/nouns")
    dir.create("cran/src/contrib", recursive = TRUE)
    setwd("cran/src/contrib")
    for (name in list.files("../../../new", full.names = TRUE)) run("build", name)
    tools::write_PACKAGES()`,
    { cwd: folder },
  )
  const library = join(folder, 'library')
  const env = { ...process.env, TERVIK_CRAN: `file://${folder}/cran`, TERVIK_CORES: '2' }
  execFileSync('Rscript', ['scripts/setup/library.R', 'install', library, 'tale'], { env, stdio: 'ignore' })
  const found = await runR(`cat(tale::tell(), format(packageVersion("nouns")))`, { env: { R_LIBS: library } })
  // tell() calls say(), which adds two() from verbs 2.0 and noun() from nouns 1.0: 2 + 1 = 3. Had
  // nouns been renewed too, this would read 4 2.0.
  expect(found).toBe('3 1.0')
})
