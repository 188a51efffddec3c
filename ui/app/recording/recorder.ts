import { findTab, useEditorStore } from '@/core/stores/editor'
import { useSessionStore } from '@/core/stores/session'
import { appendEntries, withoutOutput } from './transcript'

let isPaused = false

/** Changes the console without a running recording taking the added lines for new ones. */
export function unrecorded(change: () => void): void {
  isPaused = true
  try {
    change()
  } finally {
    isPaused = false
  }
}

/** Copies new console entries into the recording's tab. Returns its end. */
export function setupRecording(): () => void {
  return useSessionStore.subscribe((session, before) => {
    const { consoleHistory, recordingTargetTabId, recordingReturnOutput, functionsScript } = session
    const last = before.consoleHistory.at(-1)
    const lastNow = consoleHistory[before.consoleHistory.length - 1]
    // A line that R had left unfinished and has continued is recorded anew.
    const continued = last !== lastNow && last?.id === lastNow?.id ? last : undefined
    const seen = before.consoleHistory.length - (continued ? 1 : 0)
    if (isPaused || recordingTargetTabId === null || consoleHistory.length <= seen) return
    const tab = findTab(recordingTargetTabId)
    if (!tab) return
    const script = continued ? withoutOutput(tab.content, continued) : tab.content
    const content = appendEntries(script, consoleHistory.slice(seen), recordingReturnOutput, functionsScript)
    if (content !== tab.content) useEditorStore.getState().applyExternalContent(tab.id, content)
  })
}
