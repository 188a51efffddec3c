/*
 * Times the toolbox of one launched application in two ways: a Buffer run from its form against
 * the same code run in the console, and a key in an expression field until the preview shows it,
 * with and without load. Both results are ratios. The tests share the application, so the second
 * removes the objects in R before it creates its own.
 */
import { afterAll, beforeAll, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { openInViewer } from '../tests/support/objects'
import { ToolDriver } from '../tests/support/toolbox'
import { median, report } from './figure'

let app: App
let toolbox: ToolDriver

beforeAll(async () => {
  app = await launchApp()
  toolbox = new ToolDriver(app, 'Toolbox')
})
afterAll(() => app?.close())

test('Buffer on 20,000 polygons', async () => {
  await app.r(`cells <- sf::st_sf(geometry = sf::st_make_grid(
    sf::st_bbox(c(xmin = -80, ymin = 35, xmax = -78, ymax = 36), crs = 4326), n = c(200, 100)))`)
  const times = { form: [0], console: [0] }
  for (let round = 0; round < 6; round++) {
    await toolbox.open('Buffer')
    await toolbox.pick('sf Dataset', 'cells')
    // The preview is read before the run, so the console later gets the very code that the form
    // shows.
    const code = await toolbox.preview.innerText()
    // The clock runs inside the page, so the way between the test and the browser isn't counted.
    times.form[round] = await toolbox.button('Run').evaluate(async (button: HTMLElement) => {
      const says = (text: string) => button.closest('footer')?.textContent.includes(text)
      const start = performance.now()
      button.click()
      do await new Promise((resolve) => setTimeout(resolve, 10))
      while (says('Running…'))
      if (!says('Done')) throw new Error('The tool failed')
      return performance.now() - start
    })
    await toolbox.close()
    await app.r('NULL')
    const entered = performance.now()
    await app.run(code)
    times.console[round] = performance.now() - entered
  }
  // The first round loads packages.
  const [form, typed] = [median(times.form.slice(1)), median(times.console.slice(1))]
  const detail = `${form.toFixed(0)} ms against ${typed.toFixed(0)} ms`
  report({ name: 'Buffer on 20,000 polygons: Run to "Done"', value: form / typed, limit: 1.2, unit: 'times', detail })
})

/** From a key in Mutate's expression to the end of the frame that shows it. */
async function keyToPreview(): Promise<number> {
  await toolbox.open('Add / Mutate Column')
  await toolbox.pick('Dataset', 'big')
  const times = await toolbox.field('Expression').evaluate(async (input) => {
    const times: number[] = []
    input.focus()
    for (let key = 0; key < 41; key++) {
      // The loop resumes within the frame's own callbacks, ahead of its layout and paint.
      await new Promise(requestAnimationFrame)
      const start = performance.now()
      document.execCommand('insertText', false, 'x')
      // Typed within a frame, the key is laid out and painted before the next task runs.
      await new Promise((resolve) => setTimeout(resolve))
      times.push(performance.now() - start)
    }
    return times
  })
  // All 41 keys must stand in the preview, or times of keys that did nothing would pass as quick.
  if (!(await toolbox.preview.textContent())?.includes('x'.repeat(41))) throw new Error('The keys did not arrive')
  await toolbox.close()
  return median(times)
}

test('a key with 5,000 objects listed and 100,000 scattered rows selected', async () => {
  await app.r('rm(list = ls()); big <- data.frame(id = seq_len(2e5))')
  await openInViewer(app, 'big')
  // The baseline is taken with the viewer open but before the 5,000 objects and the selection
  // exist.
  const plain = await keyToPreview()

  await app.r('for (i in 1:5000) assign(paste0("object_", i), i)')
  const query = new ToolDriver(app, 'Select by Query')
  await query.open('Slice Rows')
  // Every second row from 1 to 199,999 gives 100,000 rows, no two of them adjacent.
  await query.field('Row Numbers').fill('seq(1, 2e5, by = 2)')
  await query.run()
  await query.dialog.waitFor({ state: 'detached' })
  await app.page.getByText('100000 selected').waitFor()
  const loaded = await keyToPreview()
  const detail = `${loaded.toFixed(1)} ms against ${plain.toFixed(1)} ms`
  report({ name: 'toolbox: a key to the preview, under load', value: loaded / plain, limit: 2, unit: 'times', detail })
})
