/*
 * Switches edit mode on and off and offers to save what has been staged. The mode lives in the
 * geometry edit store, so the button only mirrors it. The save button adds up the pending groups
 * and appears when the sum is above zero, then leaves saving and discarding to its dialog.
 */
import { Pencil, Save } from 'lucide-react'
import { useState } from 'react'
import { Button } from '@/core/components/Button'
import { Tooltip } from '@/core/components/Tooltip'
import { type PendingEditGroup, usePendingEditGroups } from '@/editing/pending-groups'
import { Divider } from '@/editing/ribbon/controls'
import { SaveEditsDialog } from '@/editing/SaveEditsDialog'
import { useGeometryEditStore } from '@/editing/store'

/** A word that gives way to its button's icon in a narrow panel. */
export const WideOnly = ({ children }: { children: string }) => <span className="@max-xl:sr-only">{children}</span>

function toggleEditMode(): void {
  const { isEditMode, setEditMode, setActiveTool } = useGeometryEditStore.getState()
  // The flag was read before the switch, so the next line runs only on entering. Each entry starts
  // with the select tool; leaving doesn't touch the tool.
  setEditMode(!isEditMode)
  if (!isEditMode) setActiveTool('select')
}

export function EditModeButton() {
  const isEditMode = useGeometryEditStore((editing) => editing.isEditMode)
  return (
    <Tooltip text={isEditMode ? 'Exit Edit Mode' : 'Enter Edit Mode'}>
      <Button
        variant="ghost"
        size="xs"
        aria-pressed={isEditMode}
        className="aria-pressed:bg-pick aria-pressed:text-accent"
        onClick={toggleEditMode}
      >
        <Pencil />
        <span className="@max-md:sr-only">{isEditMode ? 'Editing' : 'Edit'}</span>
      </Button>
    </Tooltip>
  )
}

const countOf = (group: PendingEditGroup) => group.geometryCount + group.rowAddCount

/**
 * The dialog is rendered outside the condition on the total, so it stays mounted when its own
 * saving brings the count down to zero.
 */
export function SaveEditsButton() {
  const groups = usePendingEditGroups()
  const [isOpen, setOpen] = useState(false)
  // Groups with 2 geometries and 1 added row, and with 4 geometries, give a total of 7 and a
  // summary such as "a (3), b (4)".
  const total = groups.reduce((sum, group) => sum + countOf(group), 0)
  const summary = groups.map((group) => `${group.displayName} (${countOf(group)})`).join(', ')
  return (
    <>
      {total > 0 && (
        <>
          <Divider />
          <Tooltip text={`Unsaved edits: ${summary} — click to save or discard per object`}>
            <Button variant="ghost" size="xs" className="text-success hover:text-success" onClick={() => setOpen(true)}>
              <Save />
              <WideOnly>Save Edits</WideOnly> ({total})
            </Button>
          </Tooltip>
        </>
      )}
      <SaveEditsDialog open={isOpen} onOpenChange={setOpen} />
    </>
  )
}
