import { errorMessage } from './errors'
import { consoleError, runCode } from './run'

let lastTurn: Promise<unknown> = Promise.resolve()

/**
 * Runs `work` once all earlier work has ended. Whatever asks R about rows and then acts on the answer takes its turn
 * here, since clicks come faster than R answers. A failure goes to the console; its text is the result, else null.
 */
export function inTurn(work: () => unknown): Promise<string | null> {
  const turn = lastTurn.then(work).then(() => null, report)
  lastTurn = turn
  return turn
}

export function report(failure: unknown): string {
  const text = errorMessage(failure)
  consoleError(text)
  return text
}

/** Echoes and runs the code; throws R's error. */
export async function runOrThrow(code: string): Promise<void> {
  const result = await runCode(code, { reportError: false })
  if (!result.success) throw new Error(result.error)
}
