/**
 * Makes a machine with Node, npm and R ready for Tervik. Silent and quick when there is nothing to do.
 * Plain Node without packages: it runs before any is installed.
 */
import { existsSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findBrowser } from './browser.mjs'
import { buildIfStale, isBuildStale } from './build.mjs'
import { digest, recall, remember, USER_DATA } from './setup/memory.mjs'
import { CURRENT_FROM_DEBIAN, CURRENT_PACKAGES, LINUX_PROGRAMS, R_PACKAGES } from './setup/needs.mjs'
import { describeR, installFromCran, missing, namesOf, unusable, withCurrentLibrary } from './setup/r-packages.mjs'
import { runSteps, say, showLogEnd } from './setup/report.mjs'
import { aptInstall, findProgram, mayUseApt, ROOT, runLogged } from './setup/system.mjs'
import { chosenRscript } from './user-data.mjs'

/**
 * @typedef {import('./setup/needs.mjs').RPackage} RPackage
 * @typedef {import('./setup/r-packages.mjs').Target} Target
 * @typedef {import('./setup/report.mjs').Step} Step
 */

const NPM_STAMP = join(ROOT, 'node_modules', '.tervik-lock')
const MAX_NAMED = 7

/** @param {string} text */
function giveUp(text) {
  say(text)
  process.exit(1)
}

/** @returns {Step | false} */
function nodeStep() {
  const lock = digest(readFileSync(join(ROOT, 'package-lock.json'), 'utf8'))
  if (existsSync(NPM_STAMP) && readFileSync(NPM_STAMP, 'utf8') === lock) return false
  async function run() {
    if (await runLogged('npm', ['ci', '--include=dev', '--loglevel=error'])) return writeFileSync(NPM_STAMP, lock)
    showLogEnd()
    giveUp('npm could not install its packages. It needs a network, and the right to write into this folder.')
  }
  return { title: 'Node packages', takes: 'half a minute', run }
}

/** @param {string[]} packages @returns {Step | false} */
function systemStep(packages) {
  if (packages.length === 0 || !mayUseApt()) return false
  const run = async () => (await aptInstall(packages)) || showLogEnd(/^E: /)
  return { title: `System packages (${packages.length})`, takes: 'a minute or two', run }
}

/**
 * @param {string} title
 * @param {Target | null} r
 * @param {RPackage[]} packages
 * @returns {Step | false}
 */
function cranStep(title, r, packages) {
  if (!r || packages.length === 0) return false
  const names = namesOf(packages)
  const named = names.length > MAX_NAMED ? `${names.slice(0, MAX_NAMED - 1).join(', ')} and more` : names.join(', ')
  return { title: `${title} (${named})`, takes: 'some minutes', run: () => installFromCran(r, packages) }
}

/** @returns {Step | false} */
function buildStep() {
  if (!isBuildStale()) return false
  const run = () =>
    buildIfStale().catch((error) => {
      if (!String(error).includes('EACCES')) throw error
      giveUp('Tervik has to be built, but you may not write into its folder. Let its owner run: npm run setup')
    })
  return { title: 'Building Tervik', takes: 'a few seconds', run }
}

/** @param {RPackage} entry */
function explainFailure({ name, need, remedy = 'a compiler and a connection to CRAN' }) {
  const effect = need === 'window' ? 'R cannot serve the window without it' : 'everything else works without it'
  say(`The R package ${name} could not be installed (${effect}). It needs ${remedy}; then run: npm run setup`)
}

function checkBrowser() {
  if (findBrowser()) return
  if (process.env.TERVIK_BROWSER) giveUp(`TERVIK_BROWSER names no program: ${process.env.TERVIK_BROWSER}`)
  giveUp('The window needs Chromium, Chrome or Edge: install one, or name its path in TERVIK_BROWSER.')
}

/**
 * @param {{ tests?: boolean, retry?: boolean }} options `retry` tries again what failed before.
 */
export async function setUp({ tests = false, retry = tests } = {}) {
  // The tests have settings of their own, and so the R on the search path.
  const rscript = (tests ? null : chosenRscript(USER_DATA)) ?? findProgram('Rscript') ?? 'Rscript'
  const last = retry ? { holds: false, failed: [] } : recall(rscript)
  /** @param {{ need: string }} entry */
  const wanted = ({ need }) => !last.holds && (tests || need !== 'test')

  const r = last.holds ? null : describeR(rscript)
  if (!r && tests) giveUp('The tests need R: no Rscript is on the search path.')
  if (!r && !last.holds) {
    const way = existsSync(rscript) ? "the window's console tells why" : 'install R, or choose yours in the settings'
    say(`${rscript} does not start: ${way}.`)
  }
  const current = r && tests ? withCurrentLibrary(r) : null

  const open = r ? missing(r, R_PACKAGES.filter(wanted)).filter(({ name }) => !last.failed.includes(name)) : []
  const outdated = current ? missing(current, CURRENT_PACKAGES) : []
  const programs = () =>
    LINUX_PROGRAMS.filter((e) => process.platform === 'linux' && wanted(e) && !findProgram(e.program))
  const prebuilt = r?.isDebians && mayUseApt() ? open.filter(({ cranOnly }) => !cranOnly) : []
  const fromCran = open.filter((entry) => !prebuilt.includes(entry))
  const forTests = fromCran.filter(({ need }) => need === 'test')
  const forUse = fromCran.filter(({ need }) => need !== 'test')

  const system = systemStep([
    ...(findBrowser() || process.env.TERVIK_BROWSER ? [] : ['chromium']),
    ...programs().map(({ debian }) => debian),
    ...prebuilt.map(({ name }) => `r-cran-${name.toLowerCase()}`),
    ...(outdated.length > 0 && r?.isDebians ? CURRENT_FROM_DEBIAN : []),
  ])
  if (!system) checkBrowser()
  await runSteps([
    [nodeStep(), system],
    [cranStep('R packages', r, forUse)],
    [
      cranStep('R packages for the tests', r, forTests),
      cranStep('Current R packages for the tests', current, outdated),
    ],
    [!tests && buildStep()],
  ])
  checkBrowser()
  for (const { program, debian } of programs()) say(`${program} is missing: on Debian it comes with ${debian}.`)
  if (!r) return

  // What this release of Debian doesn't have.
  await runSteps([[cranStep('More R packages', r, unusable(r, prebuilt))]])
  const failures = [...unusable(r, open), ...(current ? unusable(current, outdated) : [])]
  // The first failure is the cause of those that depend on it.
  if (failures.length > 0) showLogEnd(/^ERROR/)
  for (const entry of failures) explainFailure(entry)
  if (failures.some(({ need }) => need === 'window')) process.exit(1)
  remember(r, [...last.failed, ...namesOf(failures.filter(({ need }) => need !== 'test'))])
}

if (process.argv[1] && realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) await setUp({ retry: true })
