/*
 * Runs the desktop helpers against shell scripts that take the place of system programs on the
 * `PATH`. A script answers through its output or through files it touches in a scratch folder. The
 * helpers return before their child has acted, so the tests poll for the outcome.
 */
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchFolder } from '../../../tests/support/scratch'
import { blockSleep, showInFolder, watchPower } from './desktop'

const onLinux = test.runIf(process.platform === 'linux')

afterEach(() => vi.unstubAllEnvs())

/** Puts a script in a program's place. Gives a function that tells whether the script has left a mark. */
function standIn(scripts: Record<string, string>) {
  // The `cd` strips the script's own name from its path, so that `touch` leaves its mark in the
  // scratch folder and not where the tests run.
  const programs = Object.entries(scripts).map(([name, script]) => [name, `#!/bin/sh\ncd "\${0%/*}"\n${script}`])
  const folder = scratchFolder(Object.fromEntries(programs))
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
  return (mark: string) => existsSync(join(folder, mark))
}

onLinux('the blocker runs until it is stopped', async () => {
  // `shift 3` drops `--what`, `--who` and `--why`, which leaves `cat`. It ends when `stop` closes
  // its input, and only then is `released` touched.
  const hasMark = standIn({ 'systemd-inhibit': 'touch held; shift 3; "$@"; touch released' })
  const blocker = blockSleep()
  await expect.poll(() => hasMark('held')).toBe(true)
  expect([blocker.isRunning, hasMark('released')]).toEqual([true, false])
  blocker.stop()
  await expect.poll(() => hasMark('released')).toBe(true)
})

onLinux('a blocker that cannot start is not running', async () => {
  vi.stubEnv('PATH', '/nowhere')
  const blocker = blockSleep()
  await expect.poll(() => blocker.isRunning).toBe(false)
})

onLinux('without a file manager on the bus, the folder is opened', async () => {
  const hasMark = standIn({ 'dbus-send': 'exit 1', 'xdg-open': '[ "$1" = /data ] && touch opened' })
  showInFolder('/data/a.Tvik')
  await expect.poll(() => hasMark('opened')).toBe(true)
})

onLinux('waking up is reported, falling asleep is not', async () => {
  // `exec` lets `sleep` take over the shell's process, so the kill in `stop` ends it too.
  standIn({ gdbus: 'for state in true false; do echo "Manager.PrepareForSleep ($state,)"; done; exec sleep 60' })
  const events: string[] = []
  const stop = watchPower((event) => events.push(event))
  await expect.poll(() => events).toEqual(['resumed'])
  stop()
})
