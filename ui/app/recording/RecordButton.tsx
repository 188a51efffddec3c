/*
 * A toggle button for recording the console into an editor tab. Starting goes through the
 * destination dialog, whose answer is handed to the session store; stopping may lead to a question
 * whether to save the file that was recorded into. Two pieces of local state decide which of the
 * two dialogs shows.
 */
import { Circle } from 'lucide-react'
import { useState } from 'react'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { cn } from '@/core/components/cn'
import { IconButton } from '@/core/components/IconButton'
import { type EditorTab, findTab } from '@/core/stores/editor'
import { flushConsole, useSessionStore } from '@/core/stores/session'
import { saveTab } from '@/editor/save-tab'
import { RecordingDestinationDialog } from './RecordingDestinationDialog'

/** Starts and stops the recording, with the question that each of the two asks. */
export function RecordButton() {
  const isRecording = useSessionStore((s) => s.isRecording)
  const [choosing, setChoosing] = useState(false)
  const [tabToSave, setTabToSave] = useState<EditorTab | null>(null)

  function stop() {
    const { destType, targetTabId } = useSessionStore.getState().stopRecording()
    // Only a recording into a file picked from disk ends with the question; the tab may also have
    // been closed meanwhile, and then findTab gives nothing to save.
    const tab = destType === 'saved' && targetTabId ? findTab(targetTabId) : undefined
    if (tab?.filePath) setTabToSave(tab)
  }

  return (
    <>
      <IconButton
        large
        icon={Circle}
        label={isRecording ? 'Stop Recording' : 'Record Console'}
        iconClassName={cn(isRecording && 'fill-error text-error')}
        onClick={isRecording ? stop : () => setChoosing(true)}
      />
      <RecordingDestinationDialog
        open={choosing}
        onOpenChange={setChoosing}
        onConfirm={(...choice) => {
          setChoosing(false)
          // Must come before startRecording: the recorder copies whatever is added to the console
          // once a target is set, so lines still waiting from before would end up in the script.
          flushConsole()
          useSessionStore.getState().startRecording(...choice)
        }}
      />
      {tabToSave && (
        <ConfirmDialog
          title="Recording stopped"
          confirmLabel="Yes"
          cancelLabel="No"
          onCancel={() => setTabToSave(null)}
          onConfirm={() => {
            setTabToSave(null)
            // Passes the id alone, because the tab held in state is a snapshot from the moment the
            // recording stopped.
            void saveTab(tabToSave.id)
          }}
        >
          Save changes to {tabToSave.fileName}?
        </ConfirmDialog>
      )}
    </>
  )
}
