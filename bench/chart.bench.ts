/*
 * Measures the chart dialog's preview on 100,000 random points: how long one slider step takes to
 * give a picture, against R drawing the chart's code to a PNG, and how many previews one drag sets
 * off. Both tests share the app and the dialog, which the setup leaves open with both variables
 * chosen and a first preview done.
 */
import { afterAll, beforeAll, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { ChartDriver } from '../tests/support/chart'
import { median, report } from './figure'

let app: App
let chart: ChartDriver

beforeAll(async () => {
  app = await launchApp()
  chart = new ChartDriver(app)
  await app.run('points <- data.frame(a = rnorm(1e5), b = rnorm(1e5)); plot(1)')
  await chart.open()
  await chart.choose('points')
  for (const variable of ['a', 'b']) await chart.chip(variable).click()
  await chart.previewed()
})
afterAll(() => app?.close())

const slider = () => chart.dialog.getByRole('slider', { name: 'Opacity (alpha)' })

/** From the busy mark, which ends the pause, to the decoded picture. */
function timeToPicture(area: HTMLElement): Promise<number> {
  return new Promise((resolve) => {
    let start = 0
    new MutationObserver(async (_, observer) => {
      // A busy mark sets the start anew; the first change to another value then ends the
      // measurement.
      if (area.ariaBusy === 'true') {
        start = performance.now()
        return
      }
      observer.disconnect()
      await area.querySelector('img')?.decode()
      resolve(performance.now() - start)
    }).observe(area, { attributeFilter: ['aria-busy'] })
  })
}

test('the preview of 100,000 points', async () => {
  const [ours, bare]: [number[], number[]] = [[], []]
  for (let run = 0; run < 5; run++) {
    // The observer's promise settles only when the picture is there, so the key press must not
    // wait for it. Awaiting one before the other would hang.
    const [time] = await Promise.all([chart.preview.evaluate(timeToPicture), slider().press('ArrowLeft')])
    ours.push(time)
    const drawing = `png(tempfile(), 800, 600, res = 96); print(${await chart.code()}); dev.off()`
    // system.time counts in seconds, hence the factor of 1000.
    bare.push(1000 * Number(await app.r(`cat(system.time({ ${drawing} })[["elapsed"]])`)))
  }
  const detail = `${median(ours).toFixed(0)} ms against ${median(bare).toFixed(0)} ms`
  report({
    name: 'chart preview of 100,000 points',
    value: median(ours) / median(bare),
    limit: 1.3,
    unit: 'times',
    detail,
  })
})

test('a slider dragged across its range', async () => {
  const box = await slider().boundingBox()
  if (!box) throw new Error('The slider is not shown')
  const { mouse } = app.page
  // Drops the previews recorded so far, so that the length reported below counts this drag alone.
  chart.previews = []
  await mouse.move(box.x + 1, box.y + box.height / 2)
  await mouse.down()
  await mouse.move(box.x + box.width, box.y + box.height / 2, { steps: 40 })
  await mouse.up()
  await chart.previewed()
  report({ name: 'chart previews for one drag of a slider', value: chart.previews.length, limit: 1, unit: 'times' })
})
