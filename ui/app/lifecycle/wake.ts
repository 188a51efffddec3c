const TICK_MS = 10_000
const SLEEP_GAP_MS = 30_000

/** Notices a sleep that the system did not report: timers stand still while it lasts. Returns its end. */
export function watchForWake(onWake: () => void): () => void {
  let lastTick = Date.now()
  const timer = setInterval(() => {
    if (Date.now() - lastTick > SLEEP_GAP_MS) onWake()
    lastTick = Date.now()
  }, TICK_MS)
  return () => clearInterval(timer)
}
