/** Typed code is kept whether or not its project is saved. */
import { isJsonObject } from '../json-file'
import { saveSessionImmediate } from '../persistence/session-file'
import { buildSessionData, type SessionData } from '../persistence/stored-tabs'
import { errorMessage } from '../r/errors'
import { consoleError } from '../r/run'
import { readBundle, writeBundle } from './bundle'
import { useProjectStore } from './store'

let tabsInBundle = ''

/** Notes which code tabs the current bundle holds. */
export function noteStoredTabs({ tabs }: SessionData): void {
  tabsInBundle = JSON.stringify(tabs)
}

const haveTabsChanged = () => JSON.stringify(buildSessionData().tabs) !== tabsInBundle

async function replaceSession(path: string): Promise<void> {
  const { manifest, environmentFile } = await readBundle(path)
  const session = buildSessionData()
  const ui = { ...(isJsonObject(manifest.ui) && manifest.ui), session }
  await writeBundle(path, { manifest: { ...manifest, ui }, environmentFile })
  noteStoredTabs(session)
}

/**
 * Before a project is left: puts its code tabs where they come back from, and touches nothing else of a bundle.
 * False when that failed, but only once, or a bundle on a lost drive could never be left.
 */
export async function keepCodeTabs(): Promise<boolean> {
  await saveSessionImmediate()
  const { path } = useProjectStore.getState()
  if (path === null) return true
  try {
    // A large bundle takes a while, and the user may type on.
    while (haveTabsChanged()) await replaceSession(path)
    return true
  } catch (failure) {
    noteStoredTabs(buildSessionData())
    consoleError(
      `The open scripts could not be kept in ${path}: ${errorMessage(failure)}\n` +
        'Use Save As to keep them, or try again to go on without them.',
    )
    return false
  }
}
