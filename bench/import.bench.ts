/*
 * Checks that previewing a CSV file does not slow down with its size, in three encodings. R writes
 * one file of two million rows and one with the first 10,000 of them, and the same request is
 * timed on both.
 */
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { report, timeOf } from './figure'

let app: App

beforeAll(async () => {
  app = await launchApp()
  await app.r(`local({
    rows <- sprintf("%d,tree %d,%.3f,2020-01-01,TRUE", 1:2e6, 1:2e6, 1:2e6 / 7)
    writeLines(c("id,name,height,day,ok", rows), "large.csv")
    writeLines(c("id,name,height,day,ok", rows[1:1e4]), "small.csv")
  })
  invisible(gc())`)
})
afterAll(() => app?.close())

test.each(['UTF-8', 'latin1', 'windows-1252'])('the preview of a large file in %s', async (encoding) => {
  const preview = (file: string) =>
    timeOf(async () => {
      const reply = await app.request('/data/preview', { file_path: join(app.dir, file), format: 'csv', encoding })
      expect(reply.success).toBe(true)
    }, 11)
  const [small, large] = [await preview('small.csv'), await preview('large.csv')]
  const detail = `${large.toFixed(0)} ms against ${small.toFixed(0)} ms for 10,000`
  // The large file has 200 times the rows but may take only twice as long, which rules out reading
  // it whole.
  report({ name: `preview of two million rows, ${encoding}`, value: large / small, limit: 2, unit: 'times', detail })
})
