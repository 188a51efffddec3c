import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { logFile } from './report.mjs'

export const ROOT = fileURLToPath(new URL('../..', import.meta.url))

/** @typedef {{ env?: Record<string, string>, cwd?: string }} Options */

/**
 * @param {string} program
 * @param {Options} options
 */
function settings(program, { env, cwd = ROOT }) {
  // On Windows npm is a batch file, which only a shell starts.
  return { cwd, env: { ...process.env, ...env }, shell: process.platform === 'win32' && program === 'npm' }
}

/**
 * Runs a program in the user's sight; true when it succeeded.
 * @param {string} program
 * @param {string[]} args
 * @param {Options} options
 */
export function run(program, args, options = {}) {
  return (
    spawnSync(program, args, { ...settings(program, options), stdio: ['ignore', 'inherit', 'inherit'] }).status === 0
  )
}

/**
 * Starts a program out of sight. Calling the result waits for it, shows its output, and tells whether it succeeded.
 * @param {string} program
 * @param {string[]} args
 * @param {Options} options
 */
export function runAside(program, args, options = {}) {
  const child = spawn(program, args, { ...settings(program, options), stdio: ['ignore', 'pipe', 'pipe'] })
  const ended = Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')])
  return async () => {
    const [output, errors, [status]] = await ended
    process.stdout.write(output + errors)
    return status === 0
  }
}

/**
 * Runs a program with its output in the set-up's log; true when it succeeded.
 * @param {string} program
 * @param {string[]} args
 * @param {Options} options
 * @returns {Promise<boolean>}
 */
export function runLogged(program, args, options = {}) {
  const child = spawn(program, args, { ...settings(program, options), stdio: ['ignore', logFile(), logFile()] })
  return new Promise((resolve) => child.on('error', () => resolve(false)).on('exit', (status) => resolve(status === 0)))
}

/**
 * What a program prints, or null when it fails.
 * @param {string} program
 * @param {string[]} args
 * @param {Options} options
 */
export function outputOf(program, args, options = {}) {
  const { status, stdout } = spawnSync(program, args, {
    ...settings(program, options),
    stdio: ['ignore', 'pipe', 'ignore'],
    encoding: 'utf8',
  })
  return status === 0 ? stdout : null
}

/** @param {string} program */
export function findProgram(program) {
  const file = process.platform === 'win32' ? `${program}.exe` : program
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  return folders.map((folder) => join(folder, file)).find(existsSync) ?? null
}

export const mayUseApt = () => process.getuid?.() === 0 && findProgram('apt-get') !== null

/**
 * Installs those of the packages that this release of Debian or Ubuntu has.
 * @param {string[]} packages
 */
export async function aptInstall(packages) {
  await runLogged('apt-get', ['update', '-qq'])
  // One unknown name would fail them all.
  const listed = outputOf('apt-cache', ['policy', ...packages])?.split('\n') ?? []
  const known = packages.filter((name) => listed.includes(`${name}:`))
  const env = { DEBIAN_FRONTEND: 'noninteractive' }
  return runLogged('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...known], { env })
}
