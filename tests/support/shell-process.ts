import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { SHELL_MAIN } from '../../scripts/build.mjs'
import { until } from './until'

/** The folders of one application under test. */
export type Sandbox = { home: string; userData: string; temp: string }

const BROWSER_FLAGS = ['--remote-debugging-port=0', '--lang=en-US']
// Not `--headless`: that mode takes no further windows from a second process.
const HEADLESS_FLAGS = ['--ozone-platform=headless', '--ozone-override-screen-size=2560,1600']

export type Command = [program: string, ...args: string[]]
const START_SHELL: Command = [process.execPath, SHELL_MAIN]

let libraries: string | undefined

/** The user's own R library lies in the real home folder, which the application under test doesn't have. */
function rLibraries(): string {
  libraries ??= execFileSync('Rscript', ['-e', 'cat(.libPaths(), sep = .Platform$path.sep)'], { encoding: 'utf8' })
  return libraries
}

function sandboxEnv({ home, userData, temp }: Sandbox): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !/^(XDG_\w+_HOME|NODE_OPTIONS)$/.test(name))
  return {
    ...Object.fromEntries(inherited),
    HOME: home,
    TMPDIR: temp,
    TERVIK_USER_DATA: userData,
    R_LIBS_SITE: rLibraries(),
    // The tester's own keyring and desktop stay out of it.
    DBUS_SESSION_BUS_ADDRESS: 'disabled:',
    PATH: [join(home, '.bin'), process.env.PATH].join(delimiter),
  }
}

/** The built shell, in a process group of its own, so that everything it starts can be found and ended. */
export class ShellProcess {
  /** Its output and error output so far. */
  log = ''
  readonly #child: ChildProcess
  readonly #temp: string

  constructor(
    sandbox: Sandbox,
    size: { width: number; height: number },
    env: NodeJS.ProcessEnv,
    [program, ...args] = START_SHELL,
  ) {
    const flags = [
      ...BROWSER_FLAGS,
      ...(process.env.TERVIK_TEST_VISIBLE ? [] : HEADLESS_FLAGS),
      `--window-size=${size.width},${size.height}`,
    ]
    this.#temp = sandbox.temp
    // A run that was killed has left the address of its own browser.
    for (const file of this.#addressFiles()) rmSync(file)
    // The shell quits when its channel to us closes, so it doesn't outlive a test run that is killed.
    this.#child = spawn(program, args, {
      env: { ...sandboxEnv(sandbox), TERVIK_TEST_BROWSER_FLAGS: flags.join(' '), ...env },
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      detached: true,
    })
    for (const stream of [this.#child.stdout, this.#child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.log += text
      })
    }
  }

  get pid(): number {
    if (!this.#child.pid) throw new Error('The shell did not start')
    return this.#child.pid
  }

  get hasExited(): boolean {
    return this.#child.exitCode !== null || this.#child.signalCode !== null
  }

  /** The living processes of the application: the shell, R, the browser and their helpers. */
  processes(): { pid: number; command: string }[] {
    const table = execFileSync('ps', ['-A', '-ww', '-o', 'pgid=,pid=,stat=,args='], { encoding: 'utf8' })
    return [...table.matchAll(/^\s*(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/gm)]
      .filter(([, group, , state]) => Number(group) === this.pid && !state?.startsWith('Z'))
      .map(([, , pid, , command = '']) => ({ pid: Number(pid), command }))
  }

  /** Fails as soon as R does, long before the shell gives up on it. */
  async rStarted(): Promise<void> {
    await until('R', () => this.hasExited || /R bridge|R process exited/.test(this.log))
    if (!this.log.includes('R bridge started')) throw new Error('R did not start')
  }

  debuggingAddress(): Promise<string> {
    return until('the browser', () => {
      if (this.hasExited) throw new Error('The shell has ended')
      const [port, path] = this.#addressFiles().flatMap((file) => readFileSync(file, 'utf8').split('\n'))
      return path && `ws://127.0.0.1:${port}${path}`
    })
  }

  async exited(): Promise<void> {
    await until('the shell to end', () => this.hasExited)
  }

  /** Ends the whole group at once. */
  async kill(): Promise<void> {
    try {
      process.kill(-this.pid, 'SIGKILL')
    } catch {
      // Nothing of it is left.
    }
    await this.exited()
  }

  #addressFiles(): string[] {
    return readdirSync(this.#temp)
      .map((folder) => join(this.#temp, folder, 'DevToolsActivePort'))
      .filter(existsSync)
  }
}
