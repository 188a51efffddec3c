/**
 * Makes a machine with Node, npm and R ready for Tervik. Silent and quick when there is nothing to do.
 * Plain Node without packages: it runs before any is installed.
 */
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findBrowser } from './browser.mjs'
import { LINUX_PROGRAMS, R_PACKAGES } from './setup/needs.mjs'
import { installRPackages, rLibraries } from './setup/r-packages.mjs'
import { aptInstall, findProgram, mayUseApt, ROOT, run, say } from './setup/system.mjs'

const NPM_STAMP = join(ROOT, 'node_modules', '.tervik-lock')
const STATE_FILE = join(ROOT, '.cache', 'setup.json')

/**
 * What the last set-up found: R isn't even started while `fingerprint` holds, and `failed` isn't tried again.
 * @typedef {{ fingerprint: string, libraries: string[], failed: string[] }} State
 */

/** @param {string} path */
const textOf = (path) => (existsSync(path) ? readFileSync(path, 'utf8') : '')

/** @param {string} text */
const digest = (text) => createHash('sha256').update(text).digest('hex')

/** @param {string} text */
function giveUp(text) {
  say(text)
  process.exit(1)
}

/** @returns {State} */
function readState() {
  try {
    return JSON.parse(textOf(STATE_FILE))
  } catch {
    return { fingerprint: '', libraries: [], failed: [] }
  }
}

/** A library folder's time changes with every package that comes or goes. @param {string[]} libraries */
function fingerprintOf(libraries) {
  const times = libraries.map((folder) => statSync(folder, { throwIfNoEntry: false })?.mtimeMs)
  return digest(JSON.stringify([R_PACKAGES, LINUX_PROGRAMS, findProgram('Rscript'), process.env.HOME, times]))
}

function setUpNodePackages() {
  const lock = digest(textOf(join(ROOT, 'package-lock.json')))
  if (textOf(NPM_STAMP) === lock) return
  say('Installing Node packages')
  if (!run('npm', ['ci', '--include=dev', '--loglevel=error'])) giveUp('npm could not install the packages; see above.')
  writeFileSync(NPM_STAMP, lock)
}

function setUpBrowser() {
  const setting = process.env.TERVIK_BROWSER
  if (!findBrowser() && !setting && mayUseApt()) aptInstall(['chromium'])
  if (findBrowser()) return
  if (setting) giveUp(`TERVIK_BROWSER names no program: ${setting}`)
  giveUp('The window needs Chromium, Chrome or Edge: install one, or name its path in TERVIK_BROWSER.')
}

/** @param {(entry: { need: import('./setup/needs.mjs').Need }) => boolean} wanted */
function setUpPrograms(wanted) {
  if (process.platform !== 'linux') return
  const missing = () => LINUX_PROGRAMS.filter((entry) => wanted(entry) && !findProgram(entry.program))
  if (mayUseApt()) aptInstall(missing().map(({ debian }) => debian))
  for (const { program, debian } of missing()) say(`${program} is missing: on Debian it comes with ${debian}.`)
}

/** @param {import('./setup/needs.mjs').RPackage} entry */
function explainFailure({ name, need, remedy = 'a compiler and a connection to CRAN' }) {
  const effect = need === 'window' ? 'R cannot serve the window without it' : 'everything else works without it'
  say(`The R package ${name} could not be installed (${effect}). It needs ${remedy}; then run: npm run setup`)
}

/** @param {{ tests?: boolean, retry?: boolean }} options */
export function setUp({ tests = false, retry = tests } = {}) {
  setUpNodePackages()
  setUpBrowser()

  const state = readState()
  if (!retry && state.fingerprint === fingerprintOf(state.libraries)) return

  /** @param {{ need: string }} entry */
  const wanted = ({ need }) => tests || need !== 'test'
  setUpPrograms(wanted)

  if (!findProgram('Rscript')) {
    if (tests) giveUp('The tests need R: no Rscript is on the search path.')
    return say('No Rscript is on the search path: install R, or choose your installation in the settings.')
  }
  const givenUp = retry ? [] : state.failed
  const failures = installRPackages(R_PACKAGES.filter((entry) => wanted(entry) && !givenUp.includes(entry.name)))
  for (const entry of failures) explainFailure(entry)
  if (failures.some(({ need }) => need === 'window')) process.exit(1)

  const libraries = rLibraries()
  const failed = [...givenUp, ...failures.map(({ name }) => name)]
  mkdirSync(dirname(STATE_FILE), { recursive: true })
  writeFileSync(STATE_FILE, JSON.stringify({ fingerprint: fingerprintOf(libraries), libraries, failed }))
}

if (process.argv[1] && realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) setUp({ retry: true })
