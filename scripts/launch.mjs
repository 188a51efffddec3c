/** Starts the built application. It outlives the terminal, but not this process. */
import { spawn } from 'node:child_process'
import { pathToFileURL } from 'node:url'
import { SHELL_MAIN } from './build.mjs'

/** Where `sh` is bash, npm too sends us the Ctrl+C that the terminal has sent. */
const SAME_KEY_MS = 500

function launchApart() {
  // A session of its own, or the terminal's end and its Ctrl+C would reach R. The channel tells the shell when we end.
  const shell = spawn(process.execPath, [SHELL_MAIN], {
    detached: true,
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  shell.on('exit', (code) => process.exit(code ?? 1))
  let interruptedAt = 0
  process.on('SIGINT', () => {
    if (Date.now() - interruptedAt > SAME_KEY_MS) shell.kill('SIGINT')
    interruptedAt = Date.now()
  })
  process.on('SIGTERM', () => shell.kill('SIGTERM'))
  process.on('SIGHUP', () => {})
}

// Windows has neither sessions nor signals that could be passed on.
if (process.platform === 'win32') await import(pathToFileURL(SHELL_MAIN).href)
else launchApart()
