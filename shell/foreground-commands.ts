import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/**
 * The processes that `pid` waits for, parents first: its descendants within its own process group. A background job,
 * such as an install, has lost its parent or has a group of its own.
 */
async function foregroundCommands(pid: number): Promise<number[]> {
  const { stdout } = await promisify(execFile)('ps', ['-A', '-o', 'pid=,ppid=,pgid='])
  const table = [...stdout.matchAll(/(\d+) +(\d+) +(\d+)/g)].map(([, id, parent, group]) => ({
    id: Number(id),
    parent: Number(parent),
    group,
  }))
  const ownGroup = table.find(({ id }) => id === pid)?.group
  const below = (ancestor: number): number[] =>
    table
      .filter(({ parent, group }) => parent === ancestor && group === ownGroup)
      .flatMap(({ id }) => [id, ...below(id)])
  return below(pid)
}

/** What Ctrl+C in a terminal would do to the commands that the process is running. */
export async function interruptCommandsOf(pid: number): Promise<void> {
  if (process.platform === 'win32') return
  for (const command of await foregroundCommands(pid)) {
    try {
      process.kill(command, 'SIGINT')
    } catch {
      // It has ended meanwhile.
    }
  }
}
