/*
 * Packs the record's entries into a zip held in memory; the archive must be ended before its
 * stream can finish.
 */
import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'

export function zip(files: Record<string, string | Buffer>): Promise<Buffer> {
  const archive = new ZipFile()
  for (const [name, content] of Object.entries(files)) archive.addBuffer(Buffer.from(content), name)
  archive.end()
  return buffer(archive.outputStream)
}
