import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { say } from './report.mjs'
import { outputOf, runLogged } from './system.mjs'

/**
 * @typedef {import('./needs.mjs').RPackage} RPackage
 *
 * An R, and the library that packages go to.
 * @typedef {{ rscript: string, library: string, env: Record<string, string> }} Target
 */

const LIBRARY_SCRIPT = 'scripts/setup/library.R'
const DEBIAN_R_HOME = '/usr/lib/R'

/** @param {RPackage[]} packages */
export const namesOf = (packages) => packages.map(({ name }) => name)

/**
 * @param {Omit<Target, 'library'>} r
 * @param {'describe' | 'loadable' | 'offered'} command
 * @param {string[]} names
 * @returns {Record<string, string | undefined>}
 */
function askR({ rscript, env }, command, names) {
  const output = outputOf(rscript, [LIBRARY_SCRIPT, command, ...names], { env }) ?? ''
  // The user's profile may print things of its own.
  return Object.fromEntries([...output.matchAll(/^tervik\t(.*)\t(.*)$/gm)].map(([, key, value]) => [key, value]))
}

/**
 * @param {RPackage[]} packages
 * @param {Record<string, string | undefined>} versions
 */
function missingOrTooOld(packages, versions) {
  return packages.filter(({ name, atLeast = '0' }) => {
    const version = versions[name]
    return !version || version.localeCompare(atLeast, 'en', { numeric: true }) < 0
  })
}

/**
 * The user's R as it is; null when the program doesn't answer.
 * @param {string} rscript
 */
export function describeR(rscript) {
  const { ':home': home, ':target': library, ':libraries': all = '' } = askR({ rscript, env: {} }, 'describe', [])
  if (!library) return null
  return { rscript, library, env: {}, libraries: all.split(delimiter), isDebians: home === DEBIAN_R_HOME }
}

/**
 * The same R with the tests' library of current packages in front. R passes over it where it doesn't exist.
 * @param {Target} r
 * @returns {Target}
 */
export function withCurrentLibrary(r) {
  const library = join(r.library, '.tervik', 'current')
  return { rscript: r.rscript, library, env: { R_LIBS: [library, process.env.R_LIBS].filter(Boolean).join(delimiter) } }
}

/**
 * @param {Target} r
 * @param {RPackage[]} packages
 */
export const missing = (r, packages) => missingOrTooOld(packages, askR(r, 'describe', namesOf(packages)))

/**
 * `install.packages` only warns when it fails, so success is judged by loading.
 * @param {Target} r
 * @param {RPackage[]} packages
 */
export function unusable(r, packages) {
  return packages.length === 0 ? [] : missingOrTooOld(packages, askR(r, 'loadable', namesOf(packages)))
}

/**
 * DuckDB compiles for an hour. On Linux its R package can link instead to the ready library that npm has for the same
 * version; the copy goes into the R library, since it must last as long as the package does.
 * @param {Target} r
 * @param {string} scratch
 * @returns {Promise<Record<string, string>>}
 */
async function readyDuckdb(r, scratch) {
  if (process.platform !== 'linux') return {}
  const version = askR(r, 'offered', ['duckdb']).duckdb?.replace('-', '.').split('.').slice(0, 3).join('.')
  if (!version) return {}
  const bindings = `@duckdb/node-bindings-linux-${process.arch}`
  /** @type {string[]} */
  const releases = JSON.parse(outputOf('npm', ['view', bindings, 'versions', '--json']) ?? '[]')
  const release = releases.findLast((candidate) => candidate.startsWith(`${version}-r.`))
  const archive = release && outputOf('npm', ['pack', '--silent', `${bindings}@${release}`], { cwd: scratch })
  if (!archive || !(await runLogged('tar', ['xzf', archive.trim(), 'package/libduckdb.so'], { cwd: scratch }))) {
    say(`There is no ready library for DuckDB ${version}: compiling it can take an hour.`)
    return {}
  }
  const folder = join(r.library, '.tervik', `duckdb-${version}`)
  mkdirSync(folder, { recursive: true })
  copyFileSync(join(scratch, 'package/libduckdb.so'), join(folder, 'libduckdb.so'))
  return { DUCKDB_R_USE_SYSTEM_LIB: '1', DUCKDB_R_LIB_DIR: folder }
}

/**
 * The user's build settings, on all cores. In the environment MAKEFLAGS would be lost: R empties it when it builds
 * several packages at once.
 * @param {number} cores
 * @param {boolean} optimised
 */
function makevars(cores, optimised) {
  const flags = optimised ? [] : ['CFLAGS', 'CXXFLAGS', 'CXX11FLAGS', 'CXX14FLAGS', 'CXX17FLAGS', 'CXX20FLAGS']
  const own = process.env.R_MAKEVARS_USER ?? '~/.R/Makevars'
  return [`MAKEFLAGS += -j${cores}`, `-include ${own}`, ...flags.map((name) => `${name} = -O0`), ''].join('\n')
}

/**
 * Builds what is still missing, side by side. What only the tests use is built without optimisation, which is quicker.
 * @param {Target} r
 * @param {RPackage[]} wanted
 */
export async function installFromCran(r, wanted) {
  const packages = missing(r, wanted)
  if (packages.length === 0) return
  const cores = availableParallelism()
  const scratch = mkdtempSync(join(tmpdir(), 'tervik-build-'))
  try {
    const R_MAKEVARS_USER = join(scratch, 'Makevars')
    writeFileSync(
      R_MAKEVARS_USER,
      makevars(
        cores,
        packages.some(({ need }) => need !== 'test'),
      ),
    )
    const env = {
      ...r.env,
      R_MAKEVARS_USER,
      TERVIK_CORES: String(cores),
      ...(namesOf(packages).includes('duckdb') && (await readyDuckdb(r, scratch))),
    }
    await runLogged(r.rscript, [LIBRARY_SCRIPT, 'install', r.library, ...namesOf(packages)], { env })
  } finally {
    rmSync(scratch, { recursive: true, force: true })
  }
}

/** The environment variables that put the current packages in front, for the tests that ask for them. */
export function currentPackagesEnv() {
  const r = describeR('Rscript')
  if (!r) throw new Error('No Rscript is on the search path')
  return withCurrentLibrary(r).env
}
