export type Debouncer = { trigger(): void; cancel(): void }

/**
 * Runs `task` once `trigger` has not been called for `quietMs`, and without such a pause after `longestMs`: a loop that
 * prints each second would keep an autosave waiting for hours.
 */
export function debouncer(task: () => unknown, quietMs: number, longestMs = 20_000): Debouncer {
  let timer: ReturnType<typeof setTimeout> | undefined
  let deadline: number | undefined
  const cancel = () => {
    clearTimeout(timer)
    deadline = undefined
  }
  const run = () => {
    cancel()
    task()
  }
  return {
    cancel,
    trigger() {
      clearTimeout(timer)
      deadline ??= performance.now() + longestMs
      timer = setTimeout(run, Math.min(quietMs, deadline - performance.now()))
    },
  }
}
