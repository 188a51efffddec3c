import { rClient } from '@/core/r/client'
import { GLOBAL_ENV } from '@/core/r/code'
import { errorText } from '@/core/r/errors'
import { consoleError } from '@/core/r/run'
import { wsClient } from '@/core/r/socket'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import { useSessionStore } from '@/core/stores/session'
import { forgetAfterRestart } from '@/editing/leave-guard'
import { reopenDatabases } from '@/panels/databases/reopen'
import { showWidget } from '@/plots/store'
import { rehydrateRasterLayers } from '@/styling/raster-layers'
import { enableDirtyTracking } from '../projects/dirty-tracking'
import { noteRProcess } from '../projects/resume'
import { protectBundle } from '../projects/save'
import { pruneStaleObjectTabs } from './r-panels'

const HEALTH_ATTEMPTS = 30
const HEALTH_PAUSE_MS = 1000

async function becomesHealthy(): Promise<boolean> {
  for (let attempt = 0; attempt < HEALTH_ATTEMPTS; attempt++) {
    if (await rClient.health()) return true
    await new Promise((resolve) => setTimeout(resolve, HEALTH_PAUSE_MS))
  }
  return false
}

function fail(message: string): false {
  useSessionStore.getState().setRStatus('error')
  consoleError(message)
  return false
}

/** Connects to whichever R the shell runs now, and tells whether it is ready. */
async function openSession(ifUnhealthy: string, ifFailed: string, untilHealthy = becomesHealthy): Promise<boolean> {
  const { setRStatus, setRPort, addConsoleEntry } = useSessionStore.getState()
  const { addRdataLoadedNames, setSystemNames } = useEnvironmentStore.getState()
  setRStatus('connecting')
  try {
    await rClient.connect()
    setRPort(rClient.port)
    if (!(await untilHealthy())) return fail(ifUnhealthy)
    setRStatus('ready')
    const reply = await rClient.initSession()
    if (reply.success) {
      addRdataLoadedNames(GLOBAL_ENV, reply.systemNames)
      setSystemNames(reply.systemNames)
      useSessionStore.setState({ functionsScript: reply.functionsScript })
      usePackagesStore.setState({ repository: reply.repository })
      reply.widgets.forEach(showWidget)
      if (reply.profileError) consoleError(`R's start-up profile stopped at an error.\n${reply.profileError}`)
    }
  } catch (failure) {
    return fail(`${ifFailed} ${errorText(failure)}`)
  }
  addConsoleEntry('info', 'R session ready.')
  enableDirtyTracking()
  return true
}

export async function connectToR(): Promise<void> {
  // The page before this one may have left R computing.
  const untilIdle = () => rClient.whileComputing(becomesHealthy)
  if (!(await openSession('R server health check failed after 30s', 'Initialization failed:', untilIdle))) return
  void pruneStaleObjectTabs()
  void rehydrateRasterLayers()
  refreshSocket()
}

/** After R was started anew. Never fails: failures go to the console. */
export async function reconnectToR(): Promise<void> {
  forgetAfterRestart()
  protectBundle()
  void noteRProcess()
  if (!(await openSession('R server did not become healthy after restart.', 'R reconnect failed:'))) return
  refreshSocket()
  // First, since it brings variables back whose tabs and raster layers would otherwise go.
  await reopenDatabases()
  void pruneStaleObjectTabs()
  void rehydrateRasterLayers()
  void usePackagesStore.getState().refreshPackages()
}

/** The shell has replaced an R that crashed or quit. */
export function recoverFromExit(): Promise<void> {
  consoleError('R ended and was started anew. The objects of its session are gone.')
  return reconnectToR()
}

/** A socket can look open after a sleep and be dead, so it is replaced unasked. */
export function refreshSocket(): void {
  const { rPort } = useSessionStore.getState()
  if (rPort !== null) wsClient.connect(rPort)
}
