/*
 * Sets the console and the start of the app against R without a window. Code is entered in the
 * page itself, where a mutation observer waits for the last line of output while a timer looks for
 * stalls. A short expression is compared with a direct request to the R server, long output with
 * Rscript, and a restart is timed from the moment R is ready. The tests share one app, and the
 * last of them quits and relaunches it.
 */
import { execFileSync } from 'node:child_process'
import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { until } from '../tests/support/until'
import { median, report, timeOf } from './figure'

let app: App
beforeAll(async () => {
  // Every line of output is searched for the stored keys.
  const keys = Object.fromEntries(Array.from({ length: 12 }, (_, n) => [`service${n}`, crypto.randomUUID()]))
  app = await launchApp({ userDataFiles: { 'api-keys.json': keys } })
  await app.page.locator('.monaco-editor').waitFor()
})
afterAll(() => app?.close())

/** From Enter in the console to the given last line of output in the page, with the longest stall on the way. */
async function throughTheConsole(code: string, lastLine: string) {
  const input = app.page.getByLabel('R console input')
  await input.fill(code)
  const measured = await input.evaluate(async (field, lastLine) => {
    const start = performance.now()
    let [stall, lastBeat] = [0, start]
    // The 10 ms timer fires only when the page's thread is free, so the longest gap between beats
    // shows the longest stall. With beats at 10, 20 and 95 ms it is 75 ms.
    const beat = () => {
      stall = Math.max(stall, performance.now() - lastBeat)
      lastBeat = performance.now()
    }
    const pulse = setInterval(beat, 10)
    await new Promise<void>((resolve) => {
      const observer = new MutationObserver(() => {
        const newest = [...document.querySelectorAll('[data-entry-type]')].at(-1)
        if (newest?.textContent.trim() !== lastLine) return
        observer.disconnect()
        resolve()
      })
      observer.observe(document.body, { childList: true, characterData: true, subtree: true })
      // The observer is already watching when Enter is sent from within the page, so quick output
      // is not missed and the driver's round trip is not timed.
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    })
    // A stall that lasted until the final line has had no beat after it, so one more closes the
    // gap.
    beat()
    clearInterval(pulse)
    return { ms: performance.now() - start, stall }
  }, lastLine)
  await app.page.locator('[aria-label="R Console"][aria-busy="false"]').waitFor()
  return measured
}

test('a short expression', async () => {
  const { address, token } = await app.rServer()
  const request = { method: 'POST', headers: { 'X-Session-Token': token }, body: JSON.stringify({ code: '1 + 1' }) }
  const bare = await timeOf(async () => (await fetch(`${address}/r/execute`, request)).json(), 41)
  const times = []
  // The results run from 101 to 141 without repeating, so the output of an earlier run cannot pass
  // for this one's.
  for (let n = 100; n < 141; n++) times.push((await throughTheConsole(`${n} + 1`, `[1] ${n + 1}`)).ms)
  const whole = median(times)
  const detail = `${whole.toFixed(1)} ms from Enter to the output, ${bare.toFixed(1)} ms for the server alone`
  report({ name: 'short expression, added by the window', value: whole - bare, limit: 10, unit: 'ms', detail })
})

test.each([
  { name: '100,000 printed lines', loop: 'for (i in 1:100000) print(i)', last: '[1] 100000', limit: 1.5 },
  {
    name: '100,000 counters on one line',
    loop: 'for (i in 1:100000) cat("\\rRound", i)',
    last: 'Round 100000',
    limit: 3,
  },
])('$name', async ({ name, loop, last, limit }) => {
  const file = openSync(join(app.dir, 'printed.txt'), 'w')
  // Output goes to a file, so no terminal slows the baseline. The time includes starting R in each
  // of the three runs.
  const plain = await timeOf(() => execFileSync('Rscript', ['-e', loop], { stdio: ['ignore', file, 'inherit'] }), 3)
  closeSync(file)
  const runs = []
  for (let run = 0; run < 3; run++) {
    // The runs end in the same line, and one left over from the run before could end the next
    // measurement too early.
    await app.page.getByRole('button', { name: 'Clear console' }).click()
    runs.push(await throughTheConsole(loop, last))
  }
  const shown = median(runs.map(({ ms }) => ms))
  const detail = `${shown.toFixed(0)} ms in the window, ${plain.toFixed(0)} ms in Rscript`
  report({ name, value: shown / plain, limit, unit: 'times', detail })
  report({
    name: 'longest stall while they print',
    value: Math.max(...runs.map(({ stall }) => stall)),
    limit: 100,
    unit: 'ms',
  })
})

test('a usable window', async () => {
  const times = []
  const pageTimes = []
  for (let run = 0; run < 3; run++) {
    await app.quit()
    const former = app.shell
    // The shell has to be a new one too, or a ready line from before the restart could match.
    const isRReady = () => app.shell !== former && app.log.includes('R server ready')
    // R may be ready before relaunch returns, so both are awaited side by side and the moment is
    // noted as soon as it is seen.
    const [readyAt] = await Promise.all([
      until('R', () => (isRReady() ? performance.now() : undefined)),
      app.relaunch(),
    ])
    await app.page.waitForFunction(() => document.querySelector('.view-line'))
    times.push(performance.now() - readyAt)
    // The page's clock starts with its navigation, so this reading is the age of the page.
    pageTimes.push(await app.page.evaluate(() => performance.now()))
  }
  const detail = `cold, until the console is connected and the editor drawn; ${median(pageTimes).toFixed(0)} ms in the page`
  report({ name: 'window usable after R is ready', value: median(times), limit: 1000, unit: 'ms', detail })
})
