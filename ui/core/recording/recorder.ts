import { findTab, useEditorStore } from '@/editor/store'
import { useSessionStore } from '../stores/session'
import { appendEntries } from './transcript'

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
  return useSessionStore.subscribe(({ consoleHistory, recordingTargetTabId, recordingReturnOutput }, before) => {
    const seen = before.consoleHistory.length
    if (isPaused || recordingTargetTabId === null || consoleHistory.length <= seen) return
    const tab = findTab(recordingTargetTabId)
    if (!tab) return
    const content = appendEntries(tab.content, consoleHistory.slice(seen), recordingReturnOutput)
    if (content !== tab.content) useEditorStore.getState().applyExternalContent(tab.id, content)
  })
}
