/*
 * Saves the given Rscript path as JSON, under the key `rscriptPath`, in the user data folder.
 */
import { join } from 'node:path'
import { R_CONFIG_FILE } from '../scripts/user-data.mjs'
import { writeText } from './files'

export function writeRConfig(userDataFolder: string, rscriptPath: string): Promise<void> {
  return writeText(join(userDataFolder, R_CONFIG_FILE), JSON.stringify({ rscriptPath }))
}
