import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { APP_ID } from '../scripts/user-data.mjs'
import { Application } from './application'
import { errorMessage } from './error-message'
import { startChromiumPlatform } from './platform/chromium/chromium-platform'
import { RBridge } from './r-bridge'

/** Set by the build: the way from this file's built form to the folder that holds `r`. */
declare const PATH_TO_RESOURCES: string

// The terminal that shows our output may be closed before the window.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

try {
  const platform = await startChromiumPlatform({
    appId: APP_ID,
    builtFolder: resolve(import.meta.dirname, '..'),
    resourcesFolder: resolve(import.meta.dirname, PATH_TO_RESOURCES),
  })
  // A bare file name must mean the same file here as in R, and none inside the application.
  process.chdir(homedir())
  const rBridge = new RBridge(join(platform.resourcesFolder, 'r'))
  await new Application(platform, rBridge).start()
} catch (error) {
  console.error('[Main] Tervik could not start:', errorMessage(error))
  process.exit(1)
}
