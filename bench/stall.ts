import type { App } from '../tests/support/app'

/** The longest time for which the page couldn't have answered a key while `work` went on. */
export async function longestStall(app: App, work: () => Promise<unknown>): Promise<number> {
  const watch = await app.page.evaluateHandle(() => {
    let last = performance.now()
    const seen = { longest: 0, timer: 0 }
    const beat = () => {
      seen.longest = Math.max(seen.longest, performance.now() - last)
      last = performance.now()
    }
    seen.timer = window.setInterval(beat, 4)
    // The browser holds timers back in favour of keys, and an answered key is no stall.
    addEventListener('keydown', beat, { capture: true })
    return seen
  })
  await work()
  return watch.evaluate(async (seen) => {
    // Some work, such as the editor's colouring, goes on in the background for a while.
    await new Promise((resolve) => setTimeout(resolve, 1000))
    clearInterval(seen.timer)
    return seen.longest
  })
}
