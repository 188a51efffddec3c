import { createQueue } from '@/core/queue'

const enqueue = createQueue()
let latest: Promise<boolean> | null = null

/** Saving, opening and leaving wait for each other: each would find the stores half changed by another. */
export function inProjectTurn(operation: () => Promise<boolean>): Promise<boolean> {
  const outcome = enqueue(operation).finally(() => {
    if (latest === outcome) latest = null
  })
  latest = outcome
  return outcome
}

/** Whether the operation under way will succeed; null when there is none. */
export const runningOperation = () => latest
