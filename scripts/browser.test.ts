/*
 * Checks which browser is found when a scratch folder is the whole search path, and that the usual
 * places of other systems are listed, whatever system runs the test.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../tests/support/scratch'
import { browserCandidates, findBrowser } from './browser.mjs'

test.each([
  [undefined, 'google-chrome'],
  ['other', 'other'],
  ['/no/such/browser', null],
])('with the setting %s the browser is %s', (TERVIK_BROWSER, name) => {
  // Chromium comes first among the names, but is skipped because it can't be run.
  const PATH = scratchFolder({ chromium: 'cannot be run', 'google-chrome': '#!/bin/sh', other: '#!/bin/sh' })
  expect(findBrowser({ PATH, TERVIK_BROWSER })).toBe(name && join(PATH, name))
})

test.each([
  ['darwin', {}, '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
  ['win32', { 'PROGRAMFILES(X86)': 'C:\\P' }, 'C:\\P\\Microsoft\\Edge\\Application\\msedge.exe'],
] as const)('knows the usual places of %s', (system, env, place) => {
  expect(browserCandidates(env, system)).toContain(place)
})
