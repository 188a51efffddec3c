import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const ROOT = fileURLToPath(new URL('../..', import.meta.url))

/** @param {string} text */
export const say = (text) => console.log(`[set-up] ${text}`)

/** @typedef {{ env?: Record<string, string>, cwd?: string }} Options */

/**
 * @param {string} program
 * @param {string[]} args
 * @param {Options} options
 * @param {import('node:child_process').StdioOptions} stdio
 */
function spawn(program, args, { env, cwd = ROOT }, stdio) {
  // On Windows npm is a batch file, which only a shell starts.
  const shell = process.platform === 'win32' && program === 'npm'
  return spawnSync(program, args, { cwd, env: { ...process.env, ...env }, stdio, shell, encoding: 'utf8' })
}

/**
 * Runs a program in the user's sight; true when it succeeded.
 * @param {string} program
 * @param {string[]} args
 * @param {Options} options
 */
export function run(program, args, options = {}) {
  return spawn(program, args, options, ['ignore', 'inherit', 'inherit']).status === 0
}

/**
 * What a program prints, or null when it fails.
 * @param {string} program
 * @param {string[]} args
 * @param {Options} options
 */
export function outputOf(program, args, options = {}) {
  const { status, stdout } = spawn(program, args, options, ['ignore', 'pipe', 'ignore'])
  return status === 0 ? stdout : null
}

/** @param {string} program */
export function findProgram(program) {
  const file = process.platform === 'win32' ? `${program}.exe` : program
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  return folders.map((folder) => join(folder, file)).find(existsSync) ?? null
}

export const mayUseApt = () => process.getuid?.() === 0 && findProgram('apt-get') !== null

let aptUpdated = false

/**
 * Installs those of the packages that this release of Debian or Ubuntu has.
 * @param {string[]} packages
 */
export function aptInstall(packages) {
  if (packages.length === 0) return
  say(`Installing system packages: ${packages.join(', ')}`)
  if (!aptUpdated) aptUpdated = run('apt-get', ['update', '-qq'])
  // One unknown name would fail them all.
  const known = packages.filter((name) => outputOf('apt-cache', ['show', name]))
  if (known.length === 0) return
  run('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...known], {
    env: { DEBIAN_FRONTEND: 'noninteractive' },
  })
}
