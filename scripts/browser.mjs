import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

const UNIX_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
]
const LINUX_PLACES = ['/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge', '/snap/bin/chromium']
const MAC_NAMES = ['Chromium', 'Google Chrome', 'Microsoft Edge']
const WINDOWS_PLACES = [
  'Chromium/Application/chrome.exe',
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
]

/**
 * Where a browser may be, best first. `TERVIK_BROWSER`, a path or a name on the search path, rules out all others.
 * @param {NodeJS.ProcessEnv} env
 * @param {NodeJS.Platform} system
 * @returns {string[]}
 */
export function browserCandidates(env, system) {
  const { delimiter, join } = system === 'win32' ? win32 : posix
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean)
  /** @param {string[]} names */
  const onPath = (names) => names.flatMap((name) => folders.map((folder) => join(folder, name)))

  const setting = env.TERVIK_BROWSER
  if (setting) return /[\\/]/.test(setting) ? [setting] : onPath([setting])
  if (system === 'win32') {
    const roots = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter((root) => root !== undefined)
    const places = WINDOWS_PLACES.flatMap((place) => roots.map((root) => join(root, place)))
    return [...onPath(['chrome.exe', 'msedge.exe']), ...places]
  }
  if (system === 'darwin') {
    const roots = ['/Applications', join(env.HOME ?? '/', 'Applications')]
    const places = MAC_NAMES.flatMap((name) => roots.map((root) => join(root, `${name}.app/Contents/MacOS/${name}`)))
    return [...onPath(UNIX_NAMES), ...places]
  }
  return [...onPath(UNIX_NAMES), ...LINUX_PLACES]
}

/** @param {string} path */
function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/**
 * The path of an installed Chromium, Chrome or Edge, or null.
 * @param {NodeJS.ProcessEnv} env
 */
export function findBrowser(env = process.env) {
  return browserCandidates(env, process.platform).find(isProgram) ?? null
}
