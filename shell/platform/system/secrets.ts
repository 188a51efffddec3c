import { spawn } from 'node:child_process'
import { text } from 'node:stream/consumers'
import type { SecretStorage } from '../platform'

const OWNER = ['application', 'tervik']
// `secret-tool` cuts a longer value short.
const MAX_VALUE_BYTES = 8191

const noStorage = (reason: string) => new Error(`No secret storage is available: ${reason}`)

type Outcome = { succeeded: boolean; output: string; errors: string }

/** A value travels by standard input only: arguments can be read by every process of the machine. */
async function secretTool(args: string[], input = ''): Promise<Outcome> {
  const child = spawn('secret-tool', args)
  // A tool that fails ends without reading; its exit tells why.
  child.stdin.on('error', () => {}).end(input)
  const exit = new Promise<number | null>((resolve, reject) => {
    child.on('close', resolve).on('error', () => reject(noStorage('secret-tool is not installed')))
  })
  const [code, output, errors] = await Promise.all([exit, text(child.stdout), text(child.stderr)])
  // It also fails, but silently, when nothing matches.
  const complaint = /^secret-tool: (.*)/m.exec(errors)?.[1]
  if (code !== 0 && complaint) throw noStorage(complaint)
  return { succeeded: code === 0, output, errors }
}

function itemOf(id: string): string[] {
  if (!/^\w[\w.-]*$/.test(id)) throw new Error(`Not a valid name for a secret: ${id}`)
  return [...OWNER, 'id', id]
}

/** One item of the user's keyring for each id. */
const keyring: SecretStorage = {
  async readAll() {
    const { output, errors } = await secretTool(['search', '--all', '--unlock', ...OWNER])
    // Depending on its version, the tool lists attributes on either stream.
    const ids = `${output}\n${errors}`.match(/(?<=^attribute\.id = )\w[\w.-]*$/gm) ?? []
    const found = await Promise.all(ids.map(async (id) => ({ id, ...(await secretTool(['lookup', ...itemOf(id)])) })))
    return Object.fromEntries(found.filter((item) => item.succeeded).map((item) => [item.id, item.output]))
  },
  async set(id, value) {
    if (value === '') return keyring.clear(id)
    if (Buffer.byteLength(value) > MAX_VALUE_BYTES) throw new Error('The value is too long for the secret storage')
    const { succeeded } = await secretTool(['store', `--label=Tervik: ${id}`, ...itemOf(id)], value)
    if (!succeeded) throw noStorage('the keyring did not take the value')
  },
  async clear(id) {
    await secretTool(['clear', ...itemOf(id)])
  },
}

export function createSecretStorage(system: NodeJS.Platform): SecretStorage {
  if (system === 'linux') return keyring
  const refuse = () => Promise.reject(noStorage('this system is not supported'))
  return { readAll: refuse, set: refuse, clear: refuse }
}
