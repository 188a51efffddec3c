/*
 * Saves a project as a zip archive of a JSON manifest and, where there is one, an R environment
 * file, and opens such archives again. `pack` streams the archive into `replaceFile` and then
 * deletes the environment file. `unpack` reads the manifest into memory and the environment into a
 * new temporary folder, both through `checkedBytes`. Temporary paths handed to callers are
 * remembered in `temporary` for removal at exit.
 */
import { randomInt } from 'node:crypto'
import { createWriteStream, existsSync, rmSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { crc32 } from 'node:zlib'
import { type Entry, openPromise, type ZipFile as ZipReader } from 'yauzl'
import { ZipFile } from 'yazl'
import type { UnpackedBundle } from './bridge/contract'
import { replaceFile } from './replace-file'

const MANIFEST = 'project.json'
const ENVIRONMENT = 'environment.RData'

/** Files are deleted once they are packed or loaded. What a failed save or a change of mind leaves goes when we end. */
const temporary = new Set<string>()
// Exit listeners can't wait for promises, hence `rmSync`; `force` passes over paths that are
// already gone.
process.once('exit', () => {
  for (const path of temporary) rmSync(path, { recursive: true, force: true })
})

export function tempEnvPath(): string {
  const path = join(tmpdir(), `tervik-env-${Date.now()}-${randomInt(1_000_001)}.RData`)
  temporary.add(path)
  return path
}

function archive(projectJson: string, envRDataPath: string | null): PassThrough {
  const zip = new ZipFile()
  const output = zip.outputStream.pipe(new PassThrough())
  // `pipe` doesn't forward errors, so without this the reader of `output` would wait for an end
  // that never comes.
  zip.on('error', (error) => output.destroy(error))
  zip.addBuffer(Buffer.from(projectJson), MANIFEST)
  // R has compressed its file already.
  if (envRDataPath && existsSync(envRDataPath)) zip.addFile(envRDataPath, ENVIRONMENT, { compress: false })
  zip.end()
  return output
}

export async function pack(bundlePath: string, projectJson: string, envRDataPath: string | null): Promise<void> {
  await replaceFile(bundlePath, () => archive(projectJson, envRDataPath))
  // Reached only when the bundle has been replaced; after a failed save the environment file is
  // still there.
  if (envRDataPath) await rm(envRDataPath).catch(() => {})
}

/** The reader itself doesn't look at checksums, and a damaged project must not open as if it were whole. */
async function* checkedBytes(zip: ZipReader, entry: Entry): AsyncGenerator<Buffer> {
  let checksum = 0
  for await (const piece of await zip.openReadStreamPromise(entry)) {
    checksum = crc32(piece, checksum)
    yield piece
  }
  // By now the pieces have been handed on, so the consumer must discard what it has received when
  // this throws.
  if (checksum !== entry.crc32) throw new Error(`The project file is damaged: ${entry.fileName} fails its checksum`)
}

async function extractEnvironment(zip: ZipReader, entry: Entry): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tervik-proj-'))
  const path = join(folder, ENVIRONMENT)
  try {
    await pipeline(checkedBytes(zip, entry), createWriteStream(path))
    // Remembered only on success, as a failed extraction removes its folder itself.
    temporary.add(folder)
    return path
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}

export async function unpack(bundlePath: string): Promise<UnpackedBundle> {
  // With `autoClose` the reader would close after the last entry is listed, before the contents
  // are read below.
  const zip = await openPromise(bundlePath, { autoClose: false })
  try {
    const entries = new Map<string, Entry>()
    for await (const entry of zip.eachEntry()) entries.set(entry.fileName, entry)
    const manifest = entries.get(MANIFEST)
    const environment = entries.get(ENVIRONMENT)
    return {
      projectJson: manifest ? await text(checkedBytes(zip, manifest)) : '',
      envRDataPath: environment ? await extractEnvironment(zip, environment) : null,
    }
  } finally {
    zip.close()
  }
}
