import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { realpathSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** True once we listen, false when the address is taken. */
async function listen(address: string): Promise<boolean> {
  const server = createServer((socket) => socket.destroy()).unref()
  try {
    await once(server.listen(address), 'listening')
    return true
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'EADDRINUSE') return false
    throw error
  }
}

function isAnswered(address: string): Promise<boolean> {
  const socket = connect(address)
  return once(socket, 'connect')
    .then(
      () => true,
      () => false,
    )
    .finally(() => socket.destroy())
}

/**
 * Claims the folder for as long as this process lives; false when another one has it. The lock is a listening socket,
 * which the system takes back however the process ends.
 */
export async function claimFolder(folder: string): Promise<boolean> {
  const name = `tervik-${createHash('sha256').update(realpathSync(folder)).digest('hex').slice(0, 24)}`
  if (process.platform === 'linux') return listen(`\0${name}`)
  if (process.platform === 'win32') return listen(`\\\\.\\pipe\\${name}`)
  // Elsewhere a socket is a file, which stays behind.
  const file = join(tmpdir(), name)
  if (await isAnswered(file)) return false
  rmSync(file, { force: true })
  return listen(file)
}
