import { randomBytes } from 'node:crypto'
import {
  access,
  constants,
  type FileHandle,
  open,
  readlink,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { errorCode } from './error-message'

/** A stream is asked for only when its turn to be written has come. */
type Content = string | Uint8Array | (() => AsyncIterable<string | Uint8Array>)

/** The last write asked for each path that has one running. */
const running = new Map<string, Promise<unknown>>()

/** The file behind every link, even when that file doesn't exist yet. */
async function followLinks(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error
    const destination = await readlink(path).catch(() => null)
    return destination === null ? path : followLinks(resolve(await realpath(dirname(path)), destination))
  }
}

async function fill(file: FileHandle, content: Content, mode: number | undefined): Promise<void> {
  try {
    // Some file systems know no modes.
    if (mode !== undefined) await file.chmod(mode).catch(() => {})
    await writeFile(file, typeof content === 'function' ? content() : content)
    await file.datasync()
  } finally {
    await file.close()
  }
}

async function replace(path: string, content: Content): Promise<void> {
  const target = await followLinks(path)
  const old = await stat(target).catch(() => null)
  const writeInPlace = () => writeFile(target, typeof content === 'function' ? content() : content)
  if (old && !old.isFile()) return writeInPlace()
  // Renaming would get round a file's write protection.
  if (old) await access(target, constants.W_OK)

  const temporary = join(dirname(target), `.tervik-${randomBytes(6).toString('hex')}.tmp`)
  let file: FileHandle
  try {
    file = await open(temporary, 'wx', old?.mode)
  } catch (error) {
    // The folder takes no new file. If it is missing, the error should name the user's file and not ours.
    if (['EACCES', 'EPERM', 'EROFS', 'ENOENT', 'ENOTDIR'].includes(errorCode(error))) return writeInPlace()
    throw error
  }
  try {
    await fill(file, content, old?.mode)
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** Creates or replaces a file; the old one stays whole until the new one is. Writes to one path keep their order. */
export function replaceFile(path: string, content: Content): Promise<void> {
  const key = resolve(path)
  const write = (running.get(key) ?? Promise.resolve()).then(() => replace(path, content))
  const ended: Promise<unknown> = write.catch(() => {}).then(() => running.get(key) === ended && running.delete(key))
  running.set(key, ended)
  return write
}

export async function runningWritesEnded(): Promise<void> {
  while (running.size > 0) await Promise.all(running.values())
}
