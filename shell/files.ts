import { isUtf8 } from 'node:buffer'
import { readFile, stat } from 'node:fs/promises'
import type { FileStatus } from './bridge/contract'
import { replaceFile } from './replace-file'

// Bytes 0x80 to 0x9F of Windows-1252; the others are Latin-1. Some versions of Node decode these wrongly.
const WINDOWS_1252 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

/** What isn't UTF-8 is most likely an old script from Windows, whose letters must not be lost. */
export async function readText(path: string): Promise<string> {
  const bytes = await readFile(path)
  if (isUtf8(bytes)) return bytes.toString('utf8')
  return bytes.toString('latin1').replace(/[\x80-\x9f]/g, (byte) => WINDOWS_1252.charAt(byte.charCodeAt(0) - 0x80))
}

export const writeText = (path: string, content: string) => replaceFile(path, content)

export const writeBinary = (path: string, base64: string) => replaceFile(path, Buffer.from(base64, 'base64'))

export async function fileStat(path: string): Promise<FileStatus> {
  try {
    const { size, mtimeMs } = await stat(path)
    return { exists: true, size, mtimeMs }
  } catch {
    return { exists: false, size: 0, mtimeMs: 0 }
  }
}
