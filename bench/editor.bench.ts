/*
 * Measures the script editor under load: the wait from a first character to the completion list
 * with 20,000 names attached, and the longest stalls while a script of 20,000 lines is opened and
 * scrolled. Completion is timed inside the page by a watcher that must be in place before each key
 * press. The stalls come from longestStall, which is given the actions to carry out.
 */
import { afterAll, beforeAll, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { completions, newScript, openScript } from '../tests/support/editor'
import { median, report } from './figure'
import { longestStall } from './stall'

const NAMES = 20_000
const LINES = 20_000

let app: App
beforeAll(async () => {
  app = await launchApp()
})
afterAll(() => app?.close())

/** Times the next key press, to the end of the first frame that shows the completion list. */
function watchNextKey() {
  const time = new Promise<number>((resolve) => {
    // Looks again in each frame until the list is there. The timeout then runs as a task of its
    // own after that frame. Event time stamps and performance.now() share one clock, so they can
    // be subtracted.
    const measure = (start: number) =>
      requestAnimationFrame(() => {
        if (document.querySelector('[aria-label=Completions]')) setTimeout(() => resolve(performance.now() - start))
        else measure(start)
      })
    addEventListener('keydown', (event) => measure(event.timeStamp), { once: true, capture: true })
  })
  // Wrapped in an object, the promise is not awaited by evaluateHandle. Returned bare, it would
  // hold up the test before the key could be pressed.
  return { time }
}

test('completion', async () => {
  const { page } = app
  // 26 × 26 × 30 gives 20,280 names, cut to 20,000. The letter pairs vary fastest, so each number
  // fills 676 places, and zz_item29 at 29 × 676 = 19,604 is still among them.
  await app.run(`local({
    words <- outer(outer(letters, letters, paste0), paste0("_item", 1:30), paste0)[seq_len(${NAMES})]
    attach(sapply(words, function(word) identity), name = "package:many")
  })`)
  await newScript(app)
  await page.keyboard.type('zz_item29')
  // Seeing this name shows that completion knows the attached names before anything is timed.
  await completions(app).getByRole('option', { name: 'zz_item29' }).waitFor()

  const times: number[] = []
  for (const letter of 'metasirdp') {
    await page.keyboard.press('Control+a')
    await page.keyboard.press('Backspace')
    // A list left over from the last letter would end the next measurement at its first frame.
    await completions(app).waitFor({ state: 'detached' })
    const watch = await page.evaluateHandle(watchNextKey)
    await page.keyboard.press(letter)
    await completions(app).waitFor()
    times.push(await watch.evaluate(({ time }) => time))
  }
  const detail = `over ${NAMES} names; slowest ${Math.max(...times).toFixed(0)} ms`
  report({ name: 'first character to visible completion', value: median(times), limit: 50, unit: 'ms', detail })
})

test('a long script', async () => {
  const { page } = app
  const line = (i: number) => `value_${i} <- mean(c(${i}, 2.5), na.rm = TRUE) + nchar("text") # line ${i}`
  const script = Array.from({ length: LINES }, (_, i) => line(i + 1)).join('\n')

  const stalls: number[] = []
  for (const name of ['a.R', 'b.R', 'c.R']) {
    stalls.push(await longestStall(app, () => openScript(app, name, script)))
    await page.keyboard.press('Control+w')
  }
  report({ name: `longest stall opening ${LINES} lines`, value: median(stalls), limit: 100, unit: 'ms' })

  await openScript(app, 'scrolled.R', script)
  const scrolling = await longestStall(app, async () => {
    for (let i = 0; i < 60; i++) await page.keyboard.press('PageDown')
    await page.keyboard.press('Control+End')
    await page.locator('.active-line-number', { hasText: String(LINES) }).waitFor()
    for (let i = 0; i < 60; i++) await page.keyboard.press('PageUp')
  })
  report({ name: `longest stall scrolling ${LINES} lines`, value: scrolling, limit: 100, unit: 'ms' })
})
