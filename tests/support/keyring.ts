/*
 * Starts a session bus, then a keyring daemon on it, and returns the bus address once the secrets
 * service is listed there. Both processes are killed when the test finishes.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { onTestFinished } from 'vitest'
import { scratchFolder } from './scratch'
import { until } from './until'

export const hasKeyring = ['dbus-daemon', 'gnome-keyring-daemon', 'secret-tool', 'dbus-send'].every(
  (program) => spawnSync('which', [program]).status === 0,
)

/** A real, empty, unlocked keyring on a session bus of the test's own. Gives the environment that leads to it. */
export async function startKeyring(): Promise<{ DBUS_SESSION_BUS_ADDRESS: string }> {
  const home = scratchFolder()
  const own = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home }
  const bus = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${home}/bus` }
  const start = (program: string, ...args: string[]) => {
    const child = spawn(program, args, { env: { ...own, ...bus }, stdio: ['pipe', 'pipe', 'ignore'] })
    // Listened for at once, so that a child which exits early can't leave the cleanup waiting
    // forever.
    const exited = once(child, 'exit')
    onTestFinished(async () => {
      child.kill()
      await exited
    })
    return child
  }
  const address = `--address=${bus.DBUS_SESSION_BUS_ADDRESS}`
  // The bus prints its address when it is up; the keyring daemon can't connect before.
  await once(start('dbus-daemon', '--session', '--nofork', '--print-address', address).stdout, 'data')
  // `end` also closes the input, which marks the end of the password.
  start('gnome-keyring-daemon', '--foreground', '--unlock', '--components=secrets').stdin.end('password')

  const listNames = ['--session', '--print-reply', '--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.ListNames']
  const names = () => String(spawnSync('dbus-send', listNames, { env: { ...own, ...bus } }).stdout)
  await until('the keyring', () => names().includes('org.freedesktop.secrets'))
  return bus
}
