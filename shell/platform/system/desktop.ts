import { type ChildProcess, spawn } from 'node:child_process'
import { dirname, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import type { PowerBlocker } from '../platform'
import {
  blockSleepCommand,
  type Command,
  openAddressCommand,
  type PowerEvent,
  powerEventOf,
  powerMonitorCommand,
  showItemCommand,
} from './commands'

// Most evaluations are over sooner, and shouldn't pay for starting a process.
const BLOCKER_DELAY_MS = 250

/** Starts a program that belongs to the user from then on: it outlives the shell and its Ctrl+C. */
function handOver([program, ...args]: Command): ChildProcess {
  const child = spawn(program, args, { stdio: 'ignore', detached: true })
  child.unref()
  return child
}

const warn = (error: Error) => console.error('[Main] Could not start a helper program:', error.message)

export function openInBrowser(address: string): void {
  const command = openAddressCommand(process.platform, address)
  if (command) handOver(command).on('error', warn)
}

export function showInFolder(path: string): void {
  const absolutePath = resolve(path)
  const child = handOver(showItemCommand(process.platform, absolutePath)).on('error', warn)
  if (process.platform !== 'linux') return
  // Not every file manager takes the call; then the folder at least opens.
  child.on('close', (code) => code !== 0 && handOver(['xdg-open', dirname(absolutePath)]).on('error', warn))
}

export function blockSleep(): PowerBlocker {
  const [program, ...args] = blockSleepCommand(process.platform)
  let child: ChildProcess | undefined
  const timer = setTimeout(() => {
    child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true })
    // Where sleep can't be held off, the work goes on without that.
    child.on('error', blocker.stop).on('exit', blocker.stop)
  }, BLOCKER_DELAY_MS)
  const blocker = {
    isRunning: true,
    stop() {
      blocker.isRunning = false
      clearTimeout(timer)
      child?.stdin?.destroy()
    },
  }
  return blocker
}

/** Gives the function that ends the watch. Where the system tells nothing, the page's own timer notices a sleep. */
export function watchPower(report: (event: PowerEvent) => void): () => void {
  const command = powerMonitorCommand(process.platform)
  if (!command) return () => {}
  const [program, ...args] = command
  const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'] }).on('error', () => {})
  createInterface({ input: child.stdout }).on('line', (line) => {
    const event = powerEventOf(line)
    if (event) report(event)
  })
  return () => child.kill()
}
