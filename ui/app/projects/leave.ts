import { useSessionStore } from '@/core/stores/session'
import { confirmStagedEdits } from '@/editing/leave-guard'
import { keepCodeTabs } from './code-tabs'
import { saveOpenProject } from './resume'
import { saveCurrentProject } from './save'
import { inProjectTurn, runningOperation } from './turns'
import { confirmUnsaved } from './unsaved-prompt'

/** Asks about everything unsaved and saves what the user wants saved. True when the project may then be left. */
export async function guardSwitch(): Promise<boolean> {
  if (!(await confirmStagedEdits())) return false
  const choice = await confirmUnsaved()
  return choice === 'save' ? saveCurrentProject() : choice === 'discard'
}

/** The shell holds the window's close back until this lets it go. */
export async function quit(): Promise<void> {
  const running = runningOperation()
  if (running) {
    useSessionStore.getState().addConsoleEntry('info', 'The window closes once the project is saved or loaded.')
    // A failure must stay on the screen to be read.
    if (!(await running)) return
  }
  if (!(await guardSwitch()) || !(await inProjectTurn(keepCodeTabs))) return
  await saveOpenProject()
  await desktopBridge.app.confirmQuit()
}
