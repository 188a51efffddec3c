import { pathToFileURL } from 'node:url'
import { buildIfStale, isBuildStale, SHELL_MAIN } from './build.mjs'
import { say } from './setup/system.mjs'
import { setUp } from './setup.mjs'

setUp()
if (isBuildStale()) {
  say('Building')
  await buildIfStale()
}
await import(pathToFileURL(SHELL_MAIN).href)
