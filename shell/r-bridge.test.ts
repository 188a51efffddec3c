/*
 * Drives the bridge with real child processes, in which `sh` runs a script named `server.R`
 * instead of R. The scripts print the lines that the bridge reads from its server, and the tests
 * follow the outcome through the bridge's state, files in the scratch folder and the captured
 * console output. That log is emptied before each test, so counts of its lines start at zero.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../tests/support/scratch'
import { RBridge } from './r-bridge'

const READY = 'echo TERVIK_PORT:12345; echo TERVIK_READY'
/**
 * The naps are short because a shell runs its trap only after the command in the foreground has
 * ended.
 */
const STAY = 'while :; do sleep 0.05; done'

let log: string[]
beforeEach(() => {
  log = []
  for (const stream of ['log', 'error'] as const) {
    vi.spyOn(console, stream).mockImplementation((...parts) => log.push(parts.map(String).join(' ')))
  }
})

/** A bridge whose "server.R" is a shell script. */
function bridgeOn(script: string, timeoutMs?: number) {
  const folder = scratchFolder({ 'server.R': script })
  const bridge = new RBridge(folder, timeoutMs)
  const exits = vi.fn()
  bridge.setPath('sh')
  bridge.onUnexpectedExit = exits
  onTestFinished(async () => {
    // Each spawn ends in one of two log lines, an exit or a process error, so equal counts mean
    // that no child is left.
    bridge.stop()
    // Or the child's exit would show in the next test's log.
    await vi.waitUntil(() => logged('Spawning') === logged('R process exited') + logged('Process error'), 10_000)
  })
  return { bridge, exits, folder }
}

const logged = (text: string) => log.filter((line) => line.includes(text)).length

test.each([
  ['CR LF', String.raw`printf 'TERVIK_PORT:12345\r\nTERVIK_READY\r\n'`, 12345],
  ['a line in two pieces', String.raw`printf TERVIK_P; sleep 0.1; printf 'ORT:12345\nTERVIK_READY\n'`, 12345],
  ['blanks', 'echo "TERVIK_PORT:  4321  "; echo TERVIK_READY', 4321],
  ['no digits', 'echo TERVIK_PORT:none; echo TERVIK_READY', null],
])('reads the port despite %s', async (_, script, port) => {
  // The script has to stay alive: an exit would clear the current child, and its port with it.
  const { bridge } = bridgeOn(`${script}; ${STAY}`)
  await bridge.start()
  expect([bridge.port, bridge.isReady]).toEqual([port, true])
})

test('callers share one child; each child gets a new token that no log shows', async () => {
  // Each child appends one line to `seen`, so a second child from the parallel starts would show
  // there.
  const { bridge, folder, exits } = bridgeOn(`echo "$TERVIK_MODE $TERVIK_TOKEN" >> seen; ${READY}; ${STAY}`)
  await Promise.all([bridge.start(), bridge.start()])
  const first = bridge.sessionToken
  await bridge.restart()
  // Only after the old child's exit does it mean anything that no unexpected exit was reported.
  await expect.poll(() => logged('R process exited')).toBe(1)

  expect(first).toMatch(/^[0-9a-f]{32}$/)
  expect(bridge.sessionToken).not.toBe(first)
  expect(readFileSync(join(folder, 'seen'), 'utf8')).toBe(`server ${first}\nserver ${bridge.sessionToken}\n`)
  expect(logged(String(first))).toBe(0)
  expect([bridge.port, bridge.isReady, exits.mock.calls.length]).toEqual([12345, true, 0])
})

test('an error line fails the start, and the exit after it is reported', async () => {
  const { bridge, exits } = bridgeOn('echo "TERVIK_ERROR: Could not bind"; exit 1')
  // The exit rejects the attempt as well, but not before `close`, when the output has been read.
  // The error line therefore comes first, and a promise keeps its first reason.
  await expect(bridge.start()).rejects.toThrow(/^Could not bind$/)
  await expect.poll(() => exits.mock.calls.length).toBe(1)
  expect([bridge.port, bridge.sessionToken]).toEqual([null, null])
})

test('a child that exits too early fails the start at once, with its last words', async () => {
  // The limit of ten minutes rules out the timeout as the cause of the failure.
  const { bridge } = bridgeOn('echo loading; echo "Error: no such package" >&2; exit 1', 600_000)
  await expect(bridge.start()).rejects.toThrow(/^R ended while it was starting.*\.Rprofile:\nError: no such package$/)
  // The exit has cleared the current child, but its failed attempt can still be asked for.
  await expect(bridge.startEnded()).rejects.toThrow('no such package')
  expect(bridge.port).toBeNull()
})

test('a missing program fails at once, and the bridge can start another', async () => {
  const { bridge } = bridgeOn(`${READY}; ${STAY}`)
  bridge.setPath('/no/such/Rscript')
  const failing = bridge.start()
  // The child has no process id but is still the current one, so this must send no signal.
  bridge.interrupt()
  await expect(failing).rejects.toThrow('ENOENT')
  bridge.setPath('sh')
  // A child that never started never exits either, and so stays current. `start` would return its
  // failed attempt again; `restart` drops it first.
  await bridge.restart()
  expect(bridge.isReady).toBe(true)
})

test('a silent child is stopped when its time is up', async () => {
  const { bridge, exits } = bridgeOn(STAY, 100)
  await expect(bridge.start()).rejects.toThrow('R server startup timed out')
  await expect.poll(() => logged('signal: SIGTERM')).toBe(1)
  // The timeout goes through `stop`, which clears the current child before the exit arrives.
  expect(exits).not.toHaveBeenCalled()
})

test('a replaced child changes nothing with its last words, its exit or its timer', async () => {
  // The first child creates `old` and never gets ready until it is stopped; then it claims port 1.
  // The second finds `old` and starts normally.
  const lastWords = `trap 'echo TERVIK_PORT:1; echo TERVIK_READY; exit' TERM; touch old; echo waiting`
  const { bridge, exits } = bridgeOn(`if [ -e old ]; then ${READY}; else ${lastWords}; fi; ${STAY}`, 3000)
  const first = expect(bridge.start()).rejects.toThrow('R server startup timed out')
  await expect.poll(() => logged('waiting')).toBe(1)
  await bridge.restart()
  // Nothing but its own timer settles the replaced attempt, so this waits until that has fired and
  // has left the new child running.
  await first
  expect([bridge.port, bridge.isReady, exits.mock.calls.length]).toEqual([12345, true, 0])
})

// Only a name of `Rtmp` and six word characters is deleted, so a wrong announcement can't cost the
// user a folder.
test.each([
  ['RtmpAb12Cd', false],
  ['documents', true],
])('when the child has ended, its temporary folder %s is left: %s', async (name, isLeft) => {
  // The folder is announced before the ready line, since the bridge ignores such an announcement
  // afterwards.
  const { bridge, folder } = bridgeOn(
    `mkdir ${name}; touch ${name}/a; echo "TERVIK_TEMP:$PWD/${name}"; ${READY}; ${STAY}`,
  )
  await bridge.start()
  bridge.stop()
  await bridge.tidiedUp()
  expect(existsSync(join(folder, name))).toBe(isLeft)
})

test('every interrupt reaches the child', async () => {
  const { bridge } = bridgeOn(`trap 'echo interrupted' INT; ${READY}; ${STAY}`)
  await bridge.start()
  for (const count of [1, 2]) {
    bridge.interrupt()
    // Two signals in quick succession could merge into one, so the first must be seen before the
    // next is sent.
    await expect.poll(() => logged('interrupted')).toBe(count)
  }
})
