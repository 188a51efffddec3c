/*
 * Checks the commands built for each system, the reading of power events from lines of text, and
 * the choice of the user-data folder.
 */
import { expect, test } from 'vitest'
import { userDataFolder } from '../../../scripts/user-data.mjs'
import { openAddressCommand, powerEventOf, showItemCommand } from './commands'

// Accepted addresses come out normalised: a lower-case scheme, %20 for a space, a slash after a
// bare host. The '&' stays inside one argument. Other schemes, and text that is no address, give
// null.
test.each([
  ['linux', 'HTTPS://example.org/a b', ['xdg-open', 'https://example.org/a%20b']],
  ['darwin', 'http://example.org', ['open', 'http://example.org/']],
  [
    'win32',
    'http://example.org/?a&calc',
    ['rundll32.exe', 'url.dll,FileProtocolHandler', 'http://example.org/?a&calc'],
  ],
  ['linux', 'mailto:a@example.org', null],
  ['linux', 'file:///etc/passwd', null],
  ['darwin', '-a Terminal', null],
] as const)('%s opens %s', (system, address, command) => {
  expect(openAddressCommand(system, address)).toEqual(command)
})

test('a path reaches the file manager as one address', () => {
  // A comma parts the items of such an array, so the path's own must arrive as %2C, and '#' as %23
  // or it would begin a fragment.
  expect(showItemCommand('linux', '/a, b/#1.Tvik')).toContain('array:string:file:///a%2C%20b/%231.Tvik')
})

// PrepareForSleep carries true before sleep and false after it, so false means 'resumed'.
test.each([
  ['/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (false,)', 'resumed'],
  ['/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)', null],
  ['/org/freedesktop/login1/session/_32: org.freedesktop.login1.Session.Unlock ()', 'screen-unlocked'],
  ["PropertiesChanged ('org.freedesktop.login1.Session', {'LockedHint': <false>}, @as [])", 'screen-unlocked'],
  ["PropertiesChanged ('org.freedesktop.login1.Session', {'LockedHint': <true>}, @as [])", null],
])('%s', (line, event) => {
  expect(powerEventOf(line)).toBe(event)
})

// TERVIK_USER_DATA wins over the system's folder and is taken without the application's name.
test.each([
  ['linux', {}, '/u/.config/tervik'],
  ['linux', { XDG_CONFIG_HOME: '/x' }, '/x/tervik'],
  ['darwin', {}, '/u/Library/Application Support/tervik'],
  ['win32', { APPDATA: 'C:\\Roaming' }, 'C:\\Roaming\\tervik'],
  ['darwin', { TERVIK_USER_DATA: '/own' }, '/own'],
] as const)('the user-data folder on %s with %o', (system, env, folder) => {
  expect(userDataFolder('tervik', system, env, '/u')).toBe(folder)
})
