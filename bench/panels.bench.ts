/*
 * Measures how long the page stays blocked while the Environment panel lists 5,000 objects. One
 * launched application serves the whole bench, and R's global environment is filled before the
 * test starts. The four steps share the panel and build on each other: opening shows it, the later
 * ones work in it, and hiding it after a run lets the next run open it again.
 */
import { afterAll, beforeAll, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { PanelDriver } from '../tests/support/panels'
import { median, report } from './figure'
import { longestStall } from './stall'

const OBJECTS = 5000

let app: App

beforeAll(async () => {
  app = await launchApp()
  await app.run(
    `invisible(list2env(setNames(rep_len(list(1:10, "a", cars, list(a = 1), function(x) x), ${OBJECTS}), sprintf("object_%04d", 1:${OBJECTS})), globalenv()))`,
  )
})
afterAll(() => app?.close())

test('a crowded environment', async () => {
  const env = new PanelDriver(app, 'Environment')
  const { keyboard, mouse } = app.page
  const steps = {
    async opening() {
      await env.show()
      await env.row('object_0002').waitFor()
    },
    async filtering() {
      await env.panel.getByRole('searchbox').pressSequentially('object_4999')
      await env.row('object_4999').waitFor()
      // Scrolling clicks object_0002 next, which the filter for object_4999 would hide.
      await env.search('')
    },
    async scrolling() {
      await env.row('object_0002').click()
      for (let turn = 0; turn < 60; turn++) await mouse.wheel(0, 3000)
      await keyboard.press('End')
      for (let page = 0; page < 30; page++) await keyboard.press('PageUp')
    },
    async refreshing() {
      // The wait is set up before the click, or a quick reply could be missed.
      await Promise.all([app.page.waitForResponse('**/env/list'), env.button('Refresh').click()])
    },
  }

  const stalls = new Map<string, number[]>()
  for (let run = 0; run < 3; run++) {
    for (const [name, step] of Object.entries(steps)) {
      stalls.set(name, [...(stalls.get(name) ?? []), await longestStall(app, step)])
    }
    await env.show(false)
  }
  for (const [name, times] of stalls) {
    const detail = `worst of ${times.length}: ${Math.max(...times).toFixed(0)} ms`
    report({ name: `longest stall ${name} ${OBJECTS} objects`, value: median(times), limit: 100, unit: 'ms', detail })
  }
})
