import { create } from 'zustand'
import { hideSecrets } from '../secrets'

export type RStatus = 'connecting' | 'ready' | 'error'
export type ConsoleEntryType = 'input' | 'output' | 'error' | 'info'
export type ConsoleEntry = { id: string; type: ConsoleEntryType; text: string; timestamp: number }
export type RecordingDestination = 'current' | 'new' | 'saved'

type SessionStore = {
  rStatus: RStatus
  rPort: number | null
  /** The file that gives a plain R the functions which generated code calls. */
  functionsScript: string | null
  wsConnected: boolean
  consoleHistory: ConsoleEntry[]
  consoleInputHistory: string[]
  isExecuting: boolean
  executingStartTime: number | null
  isRecording: boolean
  recordingTargetTabId: string | null
  recordingDestType: RecordingDestination | null
  recordingReturnOutput: boolean

  setRStatus(status: RStatus): void
  setRPort(port: number | null): void
  setWsConnected(connected: boolean): void
  setExecuting(on: boolean): void
  addConsoleEntry(type: ConsoleEntryType, text: string): void
  /** For what R prints: an entry per line, and the lines of one frame in one change. */
  appendOutput(type: ConsoleEntryType, text: string, continuesLine?: boolean): void
  clearConsole(): void
  addInputHistory(code: string): void
  startRecording(targetTabId: string, destType: RecordingDestination, returnOutput: boolean): void
  stopRecording(): { destType: RecordingDestination | null; targetTabId: string | null }
}

const FRAME_MS = 16
const NOT_RECORDING = {
  isRecording: false,
  recordingTargetTabId: null,
  recordingDestType: null,
  recordingReturnOutput: false,
}

let entryId = 0
let collected: (Omit<ConsoleEntry, 'id'> & { continuesLine?: boolean })[] = []
let flushTimer: ReturnType<typeof setTimeout> | undefined
/** The history as we last wrote it. Any other one was restored and brings ids of its own. */
let ownHistory: ConsoleEntry[] = []

/** A progress bar returns to the start of its line and writes it anew. */
const overwritten = (line: string) => line.replace(/^[^\n]*\r(?=[^\r\n])/, '')
const asShown = (output: string) => hideSecrets(overwritten(output))

/** Writes out the lines that `appendOutput` has collected. */
export function flushConsole(): void {
  clearTimeout(flushTimer)
  flushTimer = undefined
  if (collected.length === 0) return
  const { consoleHistory } = useSessionStore.getState()
  if (consoleHistory !== ownHistory) {
    entryId = consoleHistory.reduce((next, entry) => Math.max(next, Number(entry.id) + 1 || 0), entryId)
  }
  ownHistory = [...consoleHistory]
  for (const { type, text, timestamp, continuesLine } of collected) {
    // After a reload a line of our own stands between the pieces. R's goes on below it.
    const begunAt = continuesLine ? ownHistory.findLastIndex((entry) => entry.type !== 'info') : -1
    const begun = ownHistory[begunAt]
    if (begun?.type === type && !begun.text.endsWith('\n')) {
      ownHistory.splice(begunAt, 1)
      ownHistory.push({ ...begun, text: asShown(begun.text + text) })
    } else {
      ownHistory.push({ id: String(entryId++), type, text: type === 'input' ? text : asShown(text), timestamp })
    }
  }
  collected = []
  useSessionStore.setState({ consoleHistory: ownHistory })
}

export const useSessionStore = create<SessionStore>((set, get) => ({
  rStatus: 'connecting',
  rPort: null,
  functionsScript: null,
  wsConnected: false,
  consoleHistory: [],
  consoleInputHistory: [],
  isExecuting: false,
  executingStartTime: null,
  ...NOT_RECORDING,

  setRStatus: (rStatus) => set({ rStatus }),
  setRPort: (rPort) => set({ rPort }),
  setWsConnected: (wsConnected) => set({ wsConnected }),
  setExecuting(on) {
    flushConsole()
    set({ isExecuting: on, executingStartTime: on ? Date.now() : null })
  },
  addConsoleEntry(type, text) {
    collected.push({ type, text, timestamp: Date.now() })
    flushConsole()
  },
  appendOutput(type, text, continuesLine = false) {
    const timestamp = Date.now()
    for (const line of text.split(/(?<=\n)/)) collected.push({ type, text: line, timestamp, continuesLine })
    // A timer, not an animation frame: those stop while the window is hidden.
    flushTimer ??= setTimeout(flushConsole, FRAME_MS)
  },
  clearConsole() {
    collected = []
    set({ consoleHistory: [] })
  },
  addInputHistory: (code) => set({ consoleInputHistory: [...get().consoleInputHistory, code] }),
  startRecording: (recordingTargetTabId, recordingDestType, recordingReturnOutput) =>
    set({ isRecording: true, recordingTargetTabId, recordingDestType, recordingReturnOutput }),
  stopRecording() {
    flushConsole()
    const { recordingDestType: destType, recordingTargetTabId: targetTabId } = get()
    set(NOT_RECORDING)
    return { destType, targetTabId }
  },
}))
