/*
 * Awaits the set-up, then imports the shell's main module dynamically.
 */
import { pathToFileURL } from 'node:url'
import { SHELL_MAIN } from './build.mjs'
import { setUp } from './setup.mjs'

await setUp()
await import(pathToFileURL(SHELL_MAIN).href)
