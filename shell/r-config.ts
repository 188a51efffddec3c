import { join } from 'node:path'
import { chosenRscript, R_CONFIG_FILE } from '../scripts/user-data.mjs'
import { writeText } from './files'

export const readRConfig = async (userDataFolder: string) => ({ rscriptPath: chosenRscript(userDataFolder) })

export function writeRConfig(userDataFolder: string, rscriptPath: string): Promise<void> {
  return writeText(join(userDataFolder, R_CONFIG_FILE), JSON.stringify({ rscriptPath }))
}
