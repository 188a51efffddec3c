/*
 * Cuts the console down to a snapshot for storing, and merges a stored one back into the session
 * store. Stored data counts as unknown: elements of the wrong shape are dropped one by one, and
 * the rest is kept.
 */
import { isJsonObject } from '@/core/json-file'
import { elements, isText, member } from '@/core/records'
import { type ConsoleEntry, flushConsole, useSessionStore } from '@/core/stores/session'
import { unrecorded } from '../recording/recorder'

export type ConsoleSnapshot = { history: ConsoleEntry[]; inputHistory: string[] }

const KEPT_ENTRIES = 500
const KEPT_INPUTS = 200

export function buildConsoleSnapshot(): ConsoleSnapshot {
  const { consoleHistory, consoleInputHistory } = useSessionStore.getState()
  // A negative slice keeps the newest entries, or the whole list when it is shorter.
  return { history: consoleHistory.slice(-KEPT_ENTRIES), inputHistory: consoleInputHistory.slice(-KEPT_INPUTS) }
}

const isEntry = (value: unknown): value is ConsoleEntry =>
  isJsonObject(value) && [value.id, value.type, value.text].every(isText)

/** Puts the stored lines before those that arrived meanwhile, which get ids that no stored line has. */
export function applyConsoleSnapshot(stored: unknown): void {
  // Has to come before the state is read, or lines flushed later would be missing from the merge.
  flushConsole()
  const { consoleHistory, consoleInputHistory } = useSessionStore.getState()
  const restored = elements(member(stored, 'history')).filter(isEntry)
  // Stored ids "3" and "7" give 8, so arrived lines become "8", "9" and so on. An id that is no
  // number gives NaN, which counts as 0.
  const firstFreeId = restored.reduce((free, { id }) => Math.max(free, Number(id) + 1 || 0), 0)
  const arrived = consoleHistory.map((entry, i) => ({ ...entry, id: String(firstFreeId + i) }))
  unrecorded(() =>
    useSessionStore.setState({
      consoleHistory: [...restored, ...arrived],
      consoleInputHistory: [...elements(member(stored, 'inputHistory')).filter(isText), ...consoleInputHistory],
    }),
  )
}
