/** Typed code is kept whether or not its project is saved. */

import { isJsonObject } from '@/core/json-file'
import { errorMessage } from '@/core/r/errors'
import { consoleError } from '@/core/r/run'
import { type EditorTab, isCodeTab, useEditorStore } from '@/core/stores/editor'
import { saveSessionOrThrow } from '../persistence/session-file'
import { buildSessionData } from '../persistence/stored-tabs'
import { readBundle, writeBundle } from './bundle'
import { useProjectStore } from './store'

const WAYS_ON = 'Use Save As to keep them, or try again to go on without them.'

let tabsInBundle: EditorTab[] = []

/** Notes which tabs, of code and of objects, the current bundle holds. */
export function noteStoredTabs(tabs: EditorTab[]): void {
  tabsInBundle = tabs
}

/** The tabs whose text is neither in a script file nor in the bundle. */
export function unkeptTabs(): EditorTab[] {
  const isInBundle = (tab: EditorTab) =>
    tabsInBundle.some(({ id, content }) => id === tab.id && content === tab.content)
  return useEditorStore.getState().tabs.filter((tab) => tab.isDirty && !isInBundle(tab))
}

const haveTabsChanged = () => JSON.stringify(buildSessionData().tabs) !== JSON.stringify(tabsInBundle.filter(isCodeTab))

/** A function's tab ends with the session. Its text is an assignment, and as good in a script. */
function turnEditedFunctionsIntoScripts(): void {
  const { addTab, closeTab } = useEditorStore.getState()
  for (const tab of unkeptTabs().filter(({ type }) => type === 'function-editor')) {
    addTab(null, tab.content)
    closeTab(tab.id)
  }
}

async function replaceSession(path: string): Promise<void> {
  const { manifest, environmentFile } = await readBundle(path)
  const session = buildSessionData()
  const ui = { ...(isJsonObject(manifest.ui) && manifest.ui), session }
  await writeBundle(path, { manifest: { ...manifest, ui }, environmentFile })
  noteStoredTabs(session.tabs)
}

/** The scratch tabs that the user was told could not be written. */
let givenUp: string | null = null

async function keepScratchTabs(): Promise<boolean> {
  try {
    await saveSessionOrThrow()
    givenUp = null
    return true
  } catch (failure) {
    const tabs = JSON.stringify(buildSessionData().tabs)
    if (tabs === givenUp) return true
    givenUp = tabs
    consoleError(`The open scripts could not be kept: ${errorMessage(failure)}\n${WAYS_ON}`)
    return false
  }
}

/**
 * Before a project is left: puts its code tabs where they come back from, and touches nothing else of a bundle.
 * False when that failed, but only once, or a bundle on a lost drive could never be left.
 */
export async function keepCodeTabs(): Promise<boolean> {
  turnEditedFunctionsIntoScripts()
  const { path } = useProjectStore.getState()
  if (path === null) return keepScratchTabs()
  try {
    // A large bundle takes a while, and the user may type on.
    while (haveTabsChanged()) await replaceSession(path)
    return true
  } catch (failure) {
    noteStoredTabs(buildSessionData().tabs)
    consoleError(`The open scripts could not be kept in ${path}: ${errorMessage(failure)}\n${WAYS_ON}`)
    return false
  }
}
