/*
 * Ages the links in a real browser's profile to 1970 and checks that the running renewal timer
 * makes them fresh again.
 */
import { execFileSync } from 'node:child_process'
import { lutimesSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from '../../../scripts/browser.mjs'
import { scratchFolder } from '../../../tests/support/scratch'
import { serve } from '../../../tests/support/web-server'
import { Browser } from './browser'

test('the links that later windows need never grow old', async () => {
  const temp = scratchFolder()
  vi.stubEnv('TMPDIR', temp)
  // This must come before the launch, which starts the interval. Timeouts stay real, since `close`
  // relies on them.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  const browser = new Browser({
    program: findBrowser() ?? expect.unreachable('no browser'),
    startAddress: `${await serve((_, response) => response.end())}/`,
    appId: 'tervik-test',
    extraFlags: ['--ozone-platform=headless'],
  })
  onTestFinished(async () => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await browser.close()
  })
  await browser.openWindow({ width: 800, height: 600 })

  const links = (...age: string[]) => execFileSync('find', [temp, '-type', 'l', ...age], { encoding: 'utf8' })
  const all = links()
  expect(all.match(/Singleton/g)).toHaveLength(4)
  for (const link of all.trim().split('\n')) lutimesSync(link, 0, 0)
  expect(links('-mtime', '+9')).toBe(all)
  // At one renewal every 60,000 ms, this hour runs sixty of them, all before the call returns.
  vi.advanceTimersByTime(3_600_000)
  expect(links('-mtime', '+9')).toBe('')
})
