import { useStagedEditsQuestion } from './leave-guard'
import { SaveEditsDialog } from './SaveEditsDialog'

/** The Save Edits dialog as `confirmStagedEdits` raises it. Mounted once at the root: the map may be closed. */
export function StagedEditsPrompt() {
  const onClosed = useStagedEditsQuestion((state) => state.onClosed)
  return onClosed && <SaveEditsDialog open onOpenChange={onClosed} />
}
