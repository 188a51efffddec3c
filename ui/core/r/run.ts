import { useSessionStore } from '../stores/session'
import { rClient } from './client'
import { errorMessage, errorText, R_ENDED } from './errors'
import type { ServerResponse } from './protocol'

export type RunResult = ServerResponse<{ output: string }>

export type RunOptions = {
  /** What the console shows in place of the code, for instance a copy with keys masked. */
  echo?: string
  /** False keeps the code out of the input history. */
  history?: boolean
  /** False leaves the failure to the caller, who shows it beside its cause. */
  reportError?: boolean
  /** False for code that a panel wrote: the call that failed tells its user nothing. */
  namesCall?: boolean
}

/** Shows code in the console as if the user had typed it. */
export function echoCode(code: string, { history = true } = {}): void {
  const { addConsoleEntry, addInputHistory } = useSessionStore.getState()
  addConsoleEntry('input', code)
  if (history) addInputHistory(code)
}

export function consoleError(text: string): void {
  useSessionStore.getState().addConsoleEntry('error', text)
}

/** When R ends, one line does for all the code that waited. */
function reportFailure(error: string): void {
  const last = useSessionStore.getState().consoleHistory.at(-1)
  if (error === R_ENDED && last?.text === R_ENDED) return
  consoleError(error)
  // Where R can't be started anew, the shell knows why.
  if (error === R_ENDED) {
    globalThis.desktopBridge?.r.getPort().catch((failure) => consoleError(errorMessage(failure)))
  }
}

/** Folds a failed request into a reply without success, so that callers have one failure to handle. */
export function settled<Fields>(request: Promise<ServerResponse<Fields>>): Promise<ServerResponse<Fields>> {
  return request.catch((failure) => ({ success: false, error: errorText(failure) }))
}

/** The one road from a panel into R: echo, input history, evaluation, error entry. Never fails. */
export async function runCode(code: string, options: RunOptions = {}): Promise<RunResult> {
  const { echo = code, history = true, reportError = true, namesCall = true } = options
  echoCode(echo, { history })
  const result = await settled(rClient.execute(code))
  if (!result.success && reportError) reportFailure((namesCall && result.report) || result.error)
  return result
}

/** Calls `listener` with the code of every evaluation that ended; returns the subscription's end. */
export function onEvaluated(listener: (code: string) => void): () => void {
  return rClient.onEvaluated(listener)
}
