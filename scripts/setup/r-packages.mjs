import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { aptInstall, mayUseApt, outputOf, run, say } from './system.mjs'

/** @typedef {import('./needs.mjs').RPackage} RPackage */

const LIBRARY_SCRIPT = 'scripts/setup/library.R'
const DEBIAN_R_HOME = '/usr/lib/R'

/** @param {RPackage[]} packages */
const namesOf = (packages) => packages.map(({ name }) => name)

/**
 * @param {'describe' | 'loadable' | 'offered'} command
 * @param {string[]} names
 * @returns {Record<string, string | undefined>}
 */
function askR(command, names) {
  // The user's profile may print things of its own.
  const answers = (outputOf('Rscript', [LIBRARY_SCRIPT, command, ...names]) ?? '').matchAll(/^tervik\t(.*)\t(.*)$/gm)
  return Object.fromEntries([...answers].map(([, key, value]) => [key, value]))
}

/**
 * @param {RPackage[]} packages
 * @param {Record<string, string | undefined>} versions
 */
export function missingOrTooOld(packages, versions) {
  return packages.filter(({ name, atLeast = '0' }) => {
    const version = versions[name]
    return !version || version.localeCompare(atLeast, 'en', { numeric: true }) < 0
  })
}

/** `install.packages` only warns when it fails, so success is judged by loading. @param {RPackage[]} packages */
const stillUnusable = (packages) => missingOrTooOld(packages, askR('loadable', namesOf(packages)))

/**
 * @param {RPackage[]} packages
 * @param {Record<string, string>} env
 */
function installFromCran(packages, env = {}) {
  if (packages.length === 0) return
  say(`Installing R packages from CRAN: ${namesOf(packages).join(', ')}`)
  const MAKEFLAGS = process.env.MAKEFLAGS ?? `-j${availableParallelism()}`
  run('Rscript', [LIBRARY_SCRIPT, 'install', ...namesOf(packages)], { env: { MAKEFLAGS, ...env } })
}

/**
 * DuckDB compiles for an hour. On Linux its R package can link instead to the ready library that npm has for the same
 * version; the copy goes into the R library, since it must last as long as the package does.
 * @param {string} library
 * @param {string} scratch
 * @returns {Record<string, string>}
 */
function readyDuckdb(library, scratch) {
  if (process.platform !== 'linux') return {}
  const version = askR('offered', ['duckdb']).duckdb?.replace('-', '.').split('.').slice(0, 3).join('.')
  if (!version) return {}
  const bindings = `@duckdb/node-bindings-linux-${process.arch}`
  /** @type {string[]} */
  const releases = JSON.parse(outputOf('npm', ['view', bindings, 'versions', '--json']) ?? '[]')
  const release = releases.findLast((candidate) => candidate.startsWith(`${version}-r.`))
  const archive = release && outputOf('npm', ['pack', '--silent', `${bindings}@${release}`], { cwd: scratch })
  if (!archive || !run('tar', ['xzf', archive.trim(), 'package/libduckdb.so'], { cwd: scratch })) {
    say(`There is no ready library for DuckDB ${version}: compiling it can take an hour.`)
    return {}
  }
  const folder = join(library, '.tervik', `duckdb-${version}`)
  mkdirSync(folder, { recursive: true })
  copyFileSync(join(scratch, 'package/libduckdb.so'), join(folder, 'libduckdb.so'))
  return { DUCKDB_R_USE_SYSTEM_LIB: '1', DUCKDB_R_LIB_DIR: folder }
}

/** @param {string} scratch */
function withoutOptimisation(scratch) {
  const flags = ['CFLAGS', 'CXXFLAGS', 'CXX11FLAGS', 'CXX14FLAGS', 'CXX17FLAGS', 'CXX20FLAGS']
  const R_MAKEVARS_USER = join(scratch, 'Makevars')
  writeFileSync(R_MAKEVARS_USER, flags.map((name) => `${name} = -O0\n`).join(''))
  return { R_MAKEVARS_USER }
}

/**
 * Installs what is missing or too old; gives the packages that could not be had.
 * @param {RPackage[]} packages
 */
export function installRPackages(packages) {
  const session = askR('describe', namesOf(packages))
  let open = missingOrTooOld(packages, session)
  if (open.length === 0) return []

  if (mayUseApt() && session[':home'] === DEBIAN_R_HOME) {
    const prebuilt = open.filter(({ cranOnly }) => !cranOnly)
    aptInstall(prebuilt.map(({ name }) => `r-cran-${name.toLowerCase()}`))
    open = stillUnusable(open)
  }

  const duckdb = open.filter(({ name }) => name === 'duckdb')
  const quick = open.filter(({ quickBuild }) => quickBuild)
  const scratch = mkdtempSync(join(tmpdir(), 'tervik-setup-'))
  try {
    installFromCran(open.filter((entry) => !duckdb.includes(entry) && !quick.includes(entry)))
    if (duckdb.length > 0) installFromCran(duckdb, readyDuckdb(session[':target'] ?? '', scratch))
    for (const entry of quick) installFromCran([entry], withoutOptimisation(scratch))
  } finally {
    rmSync(scratch, { recursive: true, force: true })
  }
  return stillUnusable(open)
}

/** The folders in which R looks for packages. */
export const rLibraries = () => askR('describe', [])[':libraries']?.split(delimiter) ?? []
