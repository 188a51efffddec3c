import { createQueue } from '../queue'
import { errorMessage } from './errors'
import { type Guarded, runPlainest } from './plainest'
import { consoleError } from './run'

const enqueue = createQueue()
let unfinished = 0

/** Whether earlier work is still to end, which may wait for a busy R. */
export const isTurnTaken = () => unfinished > 0

/**
 * Runs `work` once all earlier work has ended. Whatever asks R about rows and then acts on the answer takes its turn
 * here, since clicks come faster than R answers. A failure goes to the console; its text is the result, else null.
 * `work` mustn't wait for a turn of its own: that would come only after this one.
 */
export function inTurn(work: () => unknown): Promise<string | null> {
  unfinished++
  // Reported within the turn, so that the entry stands above whatever the next one echoes.
  return enqueue(() =>
    Promise.resolve()
      .then(work)
      .then(() => null, report)
      .finally(() => unfinished--),
  )
}

export function report(failure: unknown): string {
  const text = errorMessage(failure)
  consoleError(text)
  return text
}

/** Echoes and runs the code; throws R's error. */
export async function runOrThrow(code: string | Guarded): Promise<void> {
  const result = await runPlainest(code, { reportError: false })
  if (!result.success) throw new Error(result.error)
}
