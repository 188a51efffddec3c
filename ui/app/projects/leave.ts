import { isConfirmed } from '@/core/stores/question'
import { useSessionStore } from '@/core/stores/session'
import { confirmStagedEdits } from '@/editing/leave-guard'
import { keepCodeTabs } from './code-tabs'
import { saveOpenProject } from './resume'
import { saveCurrentProject } from './save'
import { useProjectStore } from './store'
import { inProjectTurn, runningOperation } from './turns'
import { confirmUnsaved } from './unsaved-prompt'

/** Asks about everything unsaved and saves what the user wants saved. True when the project may then be left. */
export async function guardSwitch(): Promise<boolean> {
  if (!(await confirmStagedEdits())) return false
  const choice = await confirmUnsaved()
  return choice === 'save' ? saveCurrentProject() : choice === 'discard'
}

let quitsUnderWay = 0

/** The shell holds the window's close back until this lets it go. */
export async function quit(): Promise<void> {
  const running = runningOperation()
  if (running && quitsUnderWay > 0) return quitAtOnce()
  quitsUnderWay++
  await quitInTurn(running).finally(() => quitsUnderWay--)
}

/** For a second try, when R may never come to an end. */
async function quitAtOnce(): Promise<void> {
  const question = {
    title: 'Close without waiting?',
    text: 'A project is still being saved or loaded, and closing now cuts that off. Your open scripts are kept.',
    confirmLabel: 'Close now',
  }
  if (!(await isConfirmed(question))) return
  // The bundle may be in the middle of its save: its unsaved scripts come back as after a crash.
  if (useProjectStore.getState().path === null && !(await keepCodeTabs())) return
  await saveOpenProject()
  await desktopBridge.app.confirmQuit()
}

async function quitInTurn(running: Promise<boolean> | null): Promise<void> {
  if (running) {
    useSessionStore.getState().addConsoleEntry('info', 'The window closes once the project is saved or loaded.')
    // A failure must stay on the screen to be read.
    if (!(await running)) return
  }
  if (!(await guardSwitch()) || !(await inProjectTurn(keepCodeTabs))) return
  await saveOpenProject()
  await desktopBridge.app.confirmQuit()
}
