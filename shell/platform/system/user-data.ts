/*
 * Works out the settings folder from its arguments alone, so the paths of one system can be
 * computed on another.
 */
import { posix, win32 } from 'node:path'

/** The per-user folder of the application's settings; `TERVIK_USER_DATA` names another. */
export function userDataFolder(appId: string, system: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string): string {
  const { join, resolve } = system === 'win32' ? win32 : posix
  if (env.TERVIK_USER_DATA) return resolve(env.TERVIK_USER_DATA)
  // With `||`, a variable that is set but empty counts as unset.
  if (system === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), appId)
  if (system === 'darwin') return join(home, 'Library', 'Application Support', appId)
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), appId)
}
