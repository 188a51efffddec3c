import { useSessionStore } from '../stores/session'
import { rClient } from './client'
import { type RunOptions, type RunResult, runCode, settled } from './run'

/** Code in which a function of ours guards a step, and the plain code for data that needs no guard. */
export type Guarded = {
  guarded: string
  plain: string
  /** An R condition: where it holds, the plain code does. */
  condition: string
}

/** Runs code like `runCode`, and of guarded code the plainest that gives the same. Throws if R is interrupted before. */
export async function runPlainest(code: string | Guarded, options?: RunOptions): Promise<RunResult> {
  if (typeof code === 'string') return runCode(code, options)
  const { interrupted } = rClient
  const reply = await settled(rClient.judge(code.condition))
  interrupted.throwIfAborted()
  if (!reply.success || !reply.holds) return runCode(code.guarded, options)
  const result = await runCode(code.plain, options)
  // What the guard would have said.
  if (result.success) for (const note of reply.notes) useSessionStore.getState().addConsoleEntry('output', note)
  return result
}
