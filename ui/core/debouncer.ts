export type Debouncer = { trigger(): void; cancel(): void }

/** Runs `task` once `trigger` has not been called for `quietMs`. */
export function debouncer(task: () => unknown, quietMs: number): Debouncer {
  let timer: ReturnType<typeof setTimeout> | undefined
  const cancel = () => clearTimeout(timer)
  return {
    cancel,
    trigger() {
      cancel()
      timer = setTimeout(task, quietMs)
    },
  }
}
