/*
 * Measures the data grid on a table of a million rows and one of 300 columns. The jump test
 * scrolls to scattered places and waits until other rows are there and filled. The steady test
 * compares the mean frame time while scrolling with that of the same grid at rest. Both run their
 * loops inside the page, on the grid's own scrolling element.
 */
import { afterAll, beforeAll, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { GridDriver } from '../tests/support/grid'
import { openInViewer, showInViewer } from '../tests/support/objects'
import { median, report } from './figure'

let app: App

beforeAll(async () => {
  app = await launchApp()
  await app.r(`
    n <- 1e6
    big <- data.frame(id = seq_len(n), x = runif(n), y = rnorm(n), state = sample(state.name, n, TRUE),
      region = sample(state.region, n, TRUE), day = Sys.Date() - sample(1e4, n, TRUE), flag = runif(n) > 0.5,
      count = rpois(n, 100))
    wide <- as.data.frame(matrix(round(runif(300 * 5000), 3), ncol = 300))`)
  await openInViewer(app, 'big', 'wide')
})
afterAll(() => app?.close())

test('a jump to any place', async () => {
  const times = await new GridDriver(app).scroller.evaluate(async (scroller) => {
    const frame = () => new Promise(requestAnimationFrame)
    const firstRow = () => scroller.querySelector('tbody th')?.textContent
    const isFilled = () => [...scroller.querySelectorAll('tbody td')].every((cell) => cell.textContent)
    const times: number[] = []
    for (let jump = 1; jump <= 21; jump++) {
      const before = firstRow()
      const start = performance.now()
      // Multiples of 0.618 without their whole part scatter the jumps: 0.618, 0.236, 0.854 and so
      // on, each far from the one before.
      scroller.scrollTop = ((jump * 0.618) % 1) * scroller.scrollHeight
      // Filled cells alone could be the old rows, and a new first row alone could still have empty
      // cells, so both conditions must hold.
      while (firstRow() === before || !isFilled()) await frame()
      // The frame that paints them has ended when a task runs again.
      await new Promise((resolve) => setTimeout(resolve))
      times.push(performance.now() - start)
    }
    return times
  })
  const detail = `slowest of ${times.length}: ${Math.max(...times).toFixed(0)} ms`
  report({
    name: 'grid of 1,000,000 rows: scroll to rows visible',
    value: median(times),
    limit: 150,
    unit: 'ms',
    detail,
  })
})

test.each([
  ['big', '1,000,000 rows'],
  ['wide', '300 columns'],
])('steady scrolling in %s', async (name, size) => {
  await showInViewer(app, name)
  const frameTime = (pixels: number) =>
    new GridDriver(app).scroller.evaluate(async (scroller, step) => {
      const frames = 300
      // As the promise's executor, requestAnimationFrame resolves it with the time stamp of the
      // frame, so the times below are those of frames and not of the code between them.
      const start = await new Promise(requestAnimationFrame)
      let end = start
      for (let frame = 0; frame < frames; frame++) {
        scroller.scrollTop += step
        end = await new Promise(requestAnimationFrame)
      }
      return (end - start) / frames
    }, pixels)
  await new GridDriver(app).scrollTo(0.5)
  // A step of 0 runs the same loop without moving, which gives the pace of the display as the
  // baseline.
  const [still, scrolling] = [await frameTime(0), await frameTime(100)]
  const detail = `${(1000 / scrolling).toFixed(0)} frames a second`
  report({
    name: `grid of ${size}: a frame while scrolling, against one at rest`,
    value: scrolling / still,
    limit: 1.1,
    unit: 'times',
    detail,
  })
})
