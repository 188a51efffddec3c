let depth = 0

const ignore = () => {}

/** Keeps the computer awake while `task` runs; overlapping tasks share one block. */
export async function withPowerBlock<T>(task: () => Promise<T>): Promise<T> {
  const power = globalThis.desktopBridge?.power
  if (++depth === 1) power?.block().catch(ignore)
  try {
    return await task()
  } finally {
    if (--depth === 0) power?.unblock().catch(ignore)
  }
}
