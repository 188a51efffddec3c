/*
 * Runs the saving code in R itself, once freely and once under a file limit that makes the write
 * fail.
 */
import { expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { runR } from '../../../tests/support/r'
import { saving } from './fragments'

test.each([
  ['a "b".png', 'png'],
  ['a.jpg', 'jpeg'],
  ['MAP.PDF', 'cairo_pdf'],
])('%s is called saved only when it is whole', async (path, device) => {
  const save = `{ grDevices::${device}(${rStr(path)}); plot(1:10); invisible(dev.off()) }`
  const code = saving(save, { path, width: 400, height: 400, units: 'px', dpi: 96 })
  expect(await runR(code)).toBe(`Saved to: ${path}\n`)
  // `tryCatch` turns the error into printed text; the pattern's start anchor rules out an earlier
  // success message.
  const failure = await runR(`cat(tryCatch({ ${code} }, error = conditionMessage))`, { maxFileKB: 1 })
  expect(failure).toMatch(/^(The disk is full|Could not write)/)
})
