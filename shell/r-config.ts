import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeText } from './files'

export const R_CONFIG_FILE = 'r-config.json'

/** A missing or broken file means the default program. */
export async function readRConfig(userDataFolder: string): Promise<{ rscriptPath: string | null }> {
  try {
    const { rscriptPath } = JSON.parse(await readFile(join(userDataFolder, R_CONFIG_FILE), 'utf8'))
    return { rscriptPath: typeof rscriptPath === 'string' && rscriptPath !== '' ? rscriptPath : null }
  } catch {
    return { rscriptPath: null }
  }
}

export function writeRConfig(userDataFolder: string, rscriptPath: string): Promise<void> {
  return writeText(join(userDataFolder, R_CONFIG_FILE), JSON.stringify({ rscriptPath }))
}
