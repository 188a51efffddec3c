/*
 * Builds the object of functions through which the page reaches the shell, grouped by subject.
 * Many entries hand straight over to the platform, the R bridge or plain functions from other
 * modules. The state made here, a sleep blocker and the popout windows, lives in closures, so it
 * lasts as long as the returned object and is shared by the calls made on it.
 */
import { chosenRscript } from '../scripts/user-data.mjs'
import type { BridgeHandlers } from './bridge/contract'
import { pack, tempEnvPath, unpack } from './bundle'
import { browseRscript, dialogHandlers } from './dialogs'
import { fileStat, readText, writeBinary, writeText } from './files'
import { listDirectory, scanTvik } from './folders'
import type { DesktopPlatform, PowerBlocker } from './platform/platform'
import { Popouts } from './popouts'
import type { RBridge } from './r-bridge'
import { writeRConfig } from './r-config'
import { detectRInstallations } from './r-installations'

function rHandlers(platform: DesktopPlatform, rBridge: RBridge): BridgeHandlers['r'] {
  const getConfiguredPath = () => chosenRscript(platform.userDataFolder)
  return {
    // Waiting for the start to end lets an early caller get the port as it is afterwards. A failed
    // start rejects here, while getToken turns it into null.
    getPort: () => rBridge.startEnded().then(() => rBridge.port),
    isReady: () => rBridge.isReady,
    getToken: () =>
      rBridge.startEnded().then(
        () => rBridge.sessionToken,
        () => null,
      ),
    detectInstallations: () => detectRInstallations(getConfiguredPath()),
    getConfiguredPath,
    async setAndRestartR(path) {
      // Written first: if this fails, the bridge keeps its present path and is not restarted.
      await writeRConfig(platform.userDataFolder, path)
      rBridge.setPath(path)
      await rBridge.restart()
    },
    browseRscript: () => browseRscript(platform),
    interrupt: () => rBridge.interrupt(),
  }
}

/** The page counts its own long requests, so one blocker is enough. */
function powerHandlers(platform: DesktopPlatform): BridgeHandlers['power'] {
  let blocker: PowerBlocker | null = null
  return {
    block() {
      // A second block() while one is running changes nothing, so a single unblock() ends it. A
      // blocker that has stopped by itself is replaced.
      if (!blocker?.isRunning) blocker = platform.blockSleep()
    },
    unblock() {
      if (blocker?.isRunning) blocker.stop()
      blocker = null
    },
  }
}

export function createHandlers(platform: DesktopPlatform, rBridge: RBridge, confirmQuit: () => void): BridgeHandlers {
  const popouts = new Popouts(platform)
  const { secrets } = platform
  return {
    r: rHandlers(platform, rBridge),
    system: {},
    power: powerHandlers(platform),
    dialog: dialogHandlers(platform),
    project: { tempEnvPath, pack, unpack },
    file: { read: readText, write: writeText, writeBinary },
    fs: { scanTvik, listDirectory, fileStat },
    shell: { showItemInFolder: (path) => platform.showInFolder(path) },
    app: {
      getDataPath: () => platform.userDataFolder,
      confirmQuit,
    },
    plot: {
      openPopout: (dataUrl) => popouts.openPlotWindow(dataUrl),
      updatePopout: (dataUrl) => popouts.updatePlotWindow(dataUrl),
    },
    widget: {
      openPopout(id) {
        // Without a port there is nothing to show, so the call quietly does nothing.
        if (rBridge.port !== null) popouts.openWidgetWindow(id, rBridge.port)
      },
    },
    ai: {},
    secrets: {
      readAll: () => secrets.readAll(),
      set: (id, value) => secrets.set(id, value),
      clear: (id) => secrets.clear(id),
    },
  }
}
