/** What both the set-up and the shell have to know of the user's settings. */
import { readFileSync } from 'node:fs'
import { join, posix, win32 } from 'node:path'

export const APP_ID = 'tervik'
export const R_CONFIG_FILE = 'r-config.json'

/**
 * The per-user folder of the application's settings; `TERVIK_USER_DATA` names another.
 * @param {string} appId
 * @param {NodeJS.Platform} system
 * @param {NodeJS.ProcessEnv} env
 * @param {string} home
 */
export function userDataFolder(appId, system, env, home) {
  const { join, resolve } = system === 'win32' ? win32 : posix
  if (env.TERVIK_USER_DATA) return resolve(env.TERVIK_USER_DATA)
  if (system === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), appId)
  if (system === 'darwin') return join(home, 'Library', 'Application Support', appId)
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), appId)
}

/**
 * The Rscript chosen in the settings. A missing or broken file means the default program.
 * @param {string} folder
 * @returns {string | null}
 */
export function chosenRscript(folder) {
  try {
    const { rscriptPath } = JSON.parse(readFileSync(join(folder, R_CONFIG_FILE), 'utf8'))
    return typeof rscriptPath === 'string' && rscriptPath !== '' ? rscriptPath : null
  } catch {
    return null
  }
}
