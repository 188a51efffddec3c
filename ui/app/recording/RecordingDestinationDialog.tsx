/*
 * Asks where recorded console input should go and whether R's output should be copied too. The
 * chosen destination is first turned into the id of an editor tab, which may mean opening a file,
 * and only then is the caller told. Closing the dialog is left to the caller, through its open
 * property.
 */
import { FilePlus, FileText, FolderOpen } from 'lucide-react'
import { useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ChoiceCard } from '@/core/components/ChoiceCard'
import { Checkbox, ErrorLine } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { useEditorStore } from '@/core/stores/editor'
import type { RecordingDestination } from '@/core/stores/session'
import { openScriptFile } from '@/editor/save-tab'

/**
 * The literal types from "as const" let each value serve as a RecordingDestination, and so as a
 * key of OPEN_TARGET. The cards appear in this order.
 */
const DESTINATIONS = [
  {
    value: 'current',
    icon: FileText,
    label: 'Currently opened file',
    description: 'Append recorded code to the file currently active in the editor.',
  },
  {
    value: 'new',
    icon: FilePlus,
    label: 'New blank file',
    description: 'Create a new untitled tab and append recorded code there.',
  },
  {
    value: 'saved',
    icon: FolderOpen,
    label: 'Saved file',
    description: 'Pick an existing file on disk and append recorded code to it.',
  },
] as const

/** Each gives the id of the tab to record into, or null when there is none. */
const OPEN_TARGET: Record<RecordingDestination, () => string | null | Promise<string | null>> = {
  // Null when no tab is active; start then confirms nothing.
  current: () => useEditorStore.getState().getActiveTab()?.id ?? null,
  new: () => useEditorStore.getState().addTab(),
  saved: openScriptFile,
}

/**
 * onConfirm gets the id of a tab that has already been found or opened, never null.
 */
type Props = {
  open: boolean
  onOpenChange(open: boolean): void
  onConfirm(targetTabId: string, destination: RecordingDestination, returnOutput: boolean): void
}

export function RecordingDestinationDialog({ open, onOpenChange, onConfirm }: Props) {
  // RecordButton keeps this component mounted while the dialog is closed, so the last destination
  // and output choice are offered again next time.
  const [destination, setDestination] = useState<RecordingDestination>('current')
  const [returnOutput, setReturnOutput] = useState(false)
  // True while the target is being opened; it disables both buttons, so that a second click can't
  // open another tab or file.
  const [busy, setBusy] = useState(false)
  // A table shows no text: what was recorded into its tab could be neither seen nor saved.
  const intoTable = useEditorStore((s) => destination === 'current' && s.getActiveTab()?.type === 'data-viewer')

  async function start() {
    setBusy(true)
    const target = await OPEN_TARGET[destination]()
    setBusy(false)
    // Without a target the dialog stays open with its choices, and the user can pick another
    // destination or cancel.
    if (target) onConfirm(target, destination, returnOutput)
  }

  return (
    <Modal
      open={open}
      title="Start Recording — Choose Destination"
      onClose={() => onOpenChange(false)}
      onSubmit={start}
      className="w-120"
      bodyClassName="grid gap-2"
      footer={
        <>
          <Checkbox checked={returnOutput} onChange={setReturnOutput} className="mr-auto">
            Return Output
          </Checkbox>
          <CancelButton disabled={busy} onClick={() => onOpenChange(false)} />
          <Button type="submit" size="sm" disabled={busy || intoTable} autoFocus>
            Start Recording
          </Button>
        </>
      }
    >
      <p className="mb-1 text-soft">Recorded R input will be appended as plain code to the selected file.</p>
      {DESTINATIONS.map(({ value, icon, label, description }) => (
        <ChoiceCard
          key={value}
          icon={icon}
          label={label}
          selected={value === destination}
          onClick={() => setDestination(value)}
        >
          {description}
        </ChoiceCard>
      ))}
      <ErrorLine>{intoTable && 'The active tab shows a table, which cannot take code.'}</ErrorLine>
    </Modal>
  )
}
