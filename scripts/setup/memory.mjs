/** What the last set-up of this user found, so that a start needn't ask R again. */
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { APP_ID, userDataFolder } from '../user-data.mjs'
import { LINUX_PROGRAMS, R_PACKAGES } from './needs.mjs'

export const USER_DATA = userDataFolder(APP_ID, process.platform, process.env, homedir())
const FILE = join(USER_DATA, 'setup.json')

/** @param {string} text */
export const digest = (text) => createHash('sha256').update(text).digest('hex')

/**
 * A library folder's time changes with every package that comes or goes.
 * @param {string} rscript
 * @param {string[]} libraries
 */
function fingerprintOf(rscript, libraries) {
  const times = libraries.map((folder) => existsSync(folder) && statSync(folder).mtimeMs)
  return digest(JSON.stringify([R_PACKAGES, LINUX_PROGRAMS, rscript, process.getuid?.(), times]))
}

/**
 * Whether nothing has changed since, and the packages that could not be had.
 * @param {string} rscript
 * @returns {{ holds: boolean, failed: string[] }}
 */
export function recall(rscript) {
  try {
    const last = JSON.parse(readFileSync(FILE, 'utf8'))
    const failed = last.rscript === rscript ? last.failed : []
    return { holds: last.fingerprint === fingerprintOf(rscript, last.libraries), failed }
  } catch {
    return { holds: false, failed: [] }
  }
}

/**
 * @param {{ rscript: string, libraries: string[] }} r
 * @param {string[]} failed
 */
export function remember({ rscript, libraries }, failed) {
  try {
    mkdirSync(USER_DATA, { recursive: true })
    writeFileSync(FILE, JSON.stringify({ rscript, libraries, failed, fingerprint: fingerprintOf(rscript, libraries) }))
  } catch {
    // The next start asks R again.
  }
}
