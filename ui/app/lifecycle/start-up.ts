import { endAll } from '@/core/end-all'
import { wsClient } from '@/core/r/socket'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { useSessionStore } from '@/core/stores/session'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import { loadBasemap, useBasemapStore } from '@/core/themes/basemap-store'
import { restoreTheme, useThemeStore } from '@/core/themes/store'
import { watchStagedEdits } from '@/editing/leave-guard'
import { loadScriptEditor } from '@/editor/CodeEditor'
import { loadSpatialSettings } from '@/layers/settings-file'
import { watchLayers } from '@/map/watch-layers'
import { loadPlots, setupPlotsAutosave } from '@/plots/history'
import { loadSession, setupSessionAutosave } from '../persistence/session-file'
import { loadWorkspace, setupWorkspaceAutosave } from '../persistence/workspace'
import { setupProjectTracking } from '../projects/dirty-tracking'
import { quit } from '../projects/leave'
import { loadRecentProjects } from '../projects/recents'
import { resumeProject, setupOpenProjectAutosave } from '../projects/resume'
import { setupRecording } from '../recording/recorder'
import { connectToR, recoverFromExit, refreshSocket } from './connection'
import { dispatchMessage } from './dispatch'
import { watchForWake } from './wake'

async function restoreSpatialSettings(): Promise<void> {
  const { mode, ...settings } = await loadSpatialSettings()
  useSpatialSettingsStore.setState({ initialExtentMode: mode, ...settings })
}

const restoreBasemap = async () => useBasemapStore.setState({ overrideBasemapId: await loadBasemap() })

/** The theme comes before the project, which waits for R; the code tabs before the workspace's, which they replace. */
const RESTORE_STEPS = [
  restoreTheme,
  loadSession,
  resumeProject,
  loadPlots,
  loadWorkspace,
  loadRecentProjects,
  restoreSpatialSettings,
  restoreBasemap,
]

async function start(): Promise<void> {
  // The bridge offers no end for this subscription.
  desktopBridge.app.onUiZoom((direction) => useThemeStore.getState()[direction === 'in' ? 'zoomIn' : 'zoomOut']())
  // The console can hide only the keys it knows. Not awaited: the system may ask to unlock its storage.
  void useApiKeysStore.getState().init()
  // Restoring waits for R to start, which leaves time for this.
  void loadScriptEditor()
  for (const step of RESTORE_STEPS) await step().catch((failure) => console.warn('[Start] Failed to restore:', failure))
  void connectToR()
}

let started: Promise<void> | undefined

/** Once per page: restores the stored state, which is what the result waits for, and then connects to R. */
export function startUp(): Promise<void> {
  started ??= start()
  return started
}

/** Everything that listens for as long as the main window lives. Returns its end. */
export function watchApplication(): () => void {
  return endAll(
    setupSessionAutosave(),
    setupOpenProjectAutosave(),
    setupPlotsAutosave(),
    setupWorkspaceAutosave(),
    setupProjectTracking(),
    setupRecording(),
    watchLayers(),
    watchStagedEdits(),
    wsClient.onStatus(useSessionStore.getState().setWsConnected),
    wsClient.onMessage(dispatchMessage),
    desktopBridge.r.onRestarted(recoverFromExit),
    desktopBridge.system.onResume(refreshSocket),
    desktopBridge.app.onBeforeQuit(quit),
    watchForWake(refreshSocket),
    () => wsClient.disconnect(),
  )
}
