/*
 * Checks the Linux secret storage in two ways: against a real keyring where the machine has one,
 * and against a script in place of `secret-tool` that records what it was given. The storage looks
 * up the tool and the bus at each call, so changing the environment between calls is enough to
 * redirect it.
 */
import { readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { hasKeyring, startKeyring } from '../../../tests/support/keyring'
import { scratchFolder } from '../../../tests/support/scratch'
import { createSecretStorage } from './secrets'

const secrets = createSecretStorage('linux')

afterEach(() => vi.unstubAllEnvs())

test.skipIf(!hasKeyring)('a real keyring keeps values to the letter', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', (await startKeyring()).DBUS_SESSION_BUS_ADDRESS)
  expect(await secrets.readAll()).toEqual({})
  // Blanks and line ends at the edges would show any trimming. The second line looks like the
  // tool's own listing of an id, yet no `ghost` may turn up among the secrets.
  const awkward = ' -ö "x"\nattribute.id = ghost\n'
  for (const id of ['mapbox', 'fred', 'noaa']) await secrets.set(id, 'old')
  await secrets.set('mapbox', awkward)
  await secrets.set('ollama_url', 'http://localhost:11434')
  await secrets.set('noaa', '')
  await secrets.clear('fred')
  await secrets.clear('never_set')
  // 9000 bytes are over the limit of 8191, and the refusal comes before the tool is started, so
  // the value set earlier stays.
  await expect(secrets.set('mapbox', 'x'.repeat(9000))).rejects.toThrow('too long')
  expect(await secrets.readAll()).toEqual({ mapbox: awkward, ollama_url: 'http://localhost:11434' })
})

test.each([
  ['without the tool', 'PATH', '/nowhere'],
  ['without a session bus', 'DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere'],
])('%s every operation fails', async (_, name, value) => {
  // Where the tool isn't installed, the second case fails for the first one's reason, with the
  // same opening words.
  vi.stubEnv(name, value)
  await expect(secrets.readAll()).rejects.toThrow('No secret storage')
  await expect(secrets.set('fred', 'key')).rejects.toThrow('No secret storage')
  await expect(secrets.clear('fred')).rejects.toThrow('No secret storage')
})

test('a value travels by standard input only, and a name is never an option', async () => {
  const folder = scratchFolder({ 'secret-tool': '#!/bin/sh\necho "$@" > "$0.args"; cat > "$0.input"' })
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
  await secrets.set('fred', 's3cret')
  expect(readFileSync(join(folder, 'secret-tool.args'), 'utf8')).not.toContain('s3cret')
  expect(readFileSync(join(folder, 'secret-tool.input'), 'utf8')).toBe('s3cret')
  await expect(secrets.clear('--all')).rejects.toThrow('Not a valid name')
})
