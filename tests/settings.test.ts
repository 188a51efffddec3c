/*
 * Checks the settings dialog and the layout of the window in one launched app. The settings tests
 * change values in the dialog and then poll the files in the user data folder, since storing
 * happens a little after the change. The layout tests drag dividers and measure panels in the page
 * itself. Each group puts back what it opened or resized, because later tests count on closed
 * panels and a window of 1440 by 900.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { openSettings, projectButton, userFile } from './support/core'
import { serve } from './support/web-server'

let app: App
beforeAll(async () => {
  // These files are there before the app starts, so the first test sees values restored from disk.
  // The scale is given as text and is later stored as a number.
  const userDataFiles = {
    'basemap.json': { overrideBasemapId: 'osm' },
    'theme.json': { theme: 'forest', uiScale: '1.1' },
  }
  app = await launchApp({ userDataFiles })
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })

describe('settings', () => {
  // Closes the dialog, so that the next test can open it again.
  afterEach(() => app.page.keyboard.press('Escape'))

  test('theme and scale are restored, changed and stored side by side', async () => {
    const root = () => app.page.locator('html').evaluate(({ className, style }) => [className, style.fontSize])
    // The root font size is 16px times the scale: 16 × 1.1 = 17.6.
    expect(await root()).toEqual(['dark', '17.6px'])
    // One press takes the scale from 1.1 to 1, which gives the 16px expected below.
    await app.page.keyboard.press('Control+-')
    await button('Settings').click()
    expect(await button('Forest').getAttribute('aria-pressed')).toBe('true')
    await button('Heaven').click()

    await expect.poll(root).toEqual(['', '16px'])
    // Theme and scale share one file, and changing one must not undo the other.
    await expect.poll(() => userFile(app, 'theme.json')).toEqual({ theme: 'heaven', uiScale: 1 })
    await expect.poll(() => userFile(app, 'basemap.json')).toEqual({ overrideBasemapId: null })
  })

  test('a section that is opened at the lower edge comes into sight', async () => {
    const section = await openSettings(app, 'AI Assistant')
    const hidden = () =>
      section.evaluate((node) => {
        // Gives how many pixels the section reaches below its container: bottom edges at 940 and
        // 900 give 40, and a section that ends higher gives 0. Without a container the edge counts
        // as 0, so the check cannot pass by mistake for a visible section.
        const body = node.parentElement?.getBoundingClientRect().bottom ?? 0
        return Math.max(0, Math.round(node.getBoundingClientRect().bottom - body))
      })
    await expect.poll(hidden).toBe(0)
  })

  test('spatial settings are clamped and stored, also when Escape follows the typing', async () => {
    const stored = () => userFile(app, 'spatial-settings.json')
    const section = await openSettings(app, 'Spatial Editor')
    await button('User Definable').click()
    // Latitude ends at -90, so -95 is stored as -90. The empty maximum becomes 90, and the blank
    // CRS becomes 4326.
    await section.getByLabel('Min Latitude').fill('-95')
    await section.getByLabel('Max Latitude').fill('')
    await section.getByLabel('Min Longitude').fill('5.5')
    await section.getByLabel('Default CRS for new geometry').fill(' ')
    await section.getByLabel('Default calculation CRS').selectOption('Custom EPSG…')
    await section.getByLabel('Custom calculation CRS').fill('3857')
    await expect.poll(stored).toMatchObject({
      initialExtentMode: 'user',
      userExtent: { minLat: -90, maxLat: 90, minLng: 5.5 },
      defaultCrs: '4326',
      calcCrs: '3857',
    })

    await section.getByLabel('Default CRS for new geometry').fill('2056')
    // Escape follows the typing at once, so the dialog closes before a delayed store may have run.
    // The value must still reach the file.
    await app.page.keyboard.press('Escape')
    await expect.poll(() => stored().defaultCrs).toBe('2056')
  })

  test('a local model server is asked with the typed key, and a late answer is dropped', async () => {
    const held: (() => void)[] = []
    // Requests below /slow are held until the test releases them. Others get an answer at once
    // whose model id repeats the authorization header, so the list of models shows which key was
    // sent.
    const base = await serve(({ url, headers }, response) => {
      const answer = (id: string) => response.end(JSON.stringify({ data: [{ id, max_model_len: 131072 }] }))
      if (url?.startsWith('/slow')) held.push(() => answer('stale'))
      else answer(`for ${headers.authorization}`)
    })

    const section = await openSettings(app, 'AI Assistant')
    await section.getByLabel('Provider').selectOption('vLLM')
    await section.getByLabel('API Key (optional)').fill('s3cret')
    await section.getByLabel('Base URL').fill(`${base}/slow`)
    // The slow requests must have reached the server before the address changes, or there would be
    // no late answer to drop.
    await expect.poll(() => held.length).toBe(2)
    await section.getByText('Connecting to vLLM…').waitFor()
    await section.getByLabel('Base URL').fill(`${base}/v1`)
    await section.getByText('Auto-detected from server: 131,072.').waitFor()
    // The old answers arrive after the new ones. If they were used, the model stale would appear
    // in the list.
    for (const release of held) release()
    await section.getByLabel('Default Model').selectOption('for Bearer s3cret')
    await expect.poll(() => userFile(app, 'ai-preferences.json').provider).toBe('vllm')
    // The text of a select joins the texts of all its options, so this equality also shows that no
    // second model is listed.
    expect(await section.getByLabel('Default Model').textContent()).toBe('for Bearer s3cret')

    await section.getByLabel('Provider').selectOption('OpenAI')
    await section.getByLabel('API Key').fill('sk-private')
    // The key cannot be stored secretly here, so the app has to say so, and no JSON file in the
    // user data folder may contain it.
    await section.getByText('No secret storage is available').waitFor()
    await section.getByLabel('Default Model').selectOption('gpt-6-luna')
    await expect.poll(() => userFile(app, 'ai-preferences.json').modelByProvider.openai).toBe('gpt-6-luna')
    const files = readdirSync(app.userData).filter((name) => name.endsWith('.json'))
    expect(files.filter((name) => readFileSync(join(app.userData, name), 'utf8').includes('sk-private'))).toEqual([])
  })

  test('an R that does not start shows as an error, and a working one connects again', async () => {
    const broken = join(app.dir, 'Rscript')
    // Stands in for an Rscript that reports an error and exits. It must be executable, or the
    // start would fail for another reason.
    writeFileSync(broken, '#!/bin/sh\necho "TERVIK_ERROR: no such R"\n', { mode: 0o755 })
    const status = () => app.page.locator('[aria-label^="Project "]').getAttribute('title')
    const section = await openSettings(app, 'R Backend')
    await button('Browse for Rscript…').click()
    await app.chooseFile(broken)
    await button('Restart R').click()
    await section.getByText(/^Error: .*no such R/).waitFor()
    expect(await status()).toBe('R error')

    // The broken R is the pressed choice now, so an unpressed card with a version is a working
    // one. The test needs such an R on the machine.
    await section.getByRole('button', { pressed: false }).filter({ hasText: 'version' }).first().click()
    await section.getByText('R restarted successfully.').waitFor()
    await app.page.keyboard.press('Escape')
    expect(await projectButton(app).getAttribute('title')).toBe('R connected')
    await app.run('1 + 1')
    await expect.poll(() => app.consoleEntries()).toContainEqual({ type: 'output', text: '[1] 2' })
  })

  test('no choice of an R ends a running one unasked, and the chosen one frees an R that hangs', async () => {
    // Opens the section anew at each call, since keeps closes the dialog in between.
    const chosen = async () => (await openSettings(app, 'R Backend')).getByRole('button', { pressed: true })
    // Tells whether R was restarted: the variable kept lives in the session, so TRUE means the
    // same R and FALSE a new one.
    const keeps = async (answer: string) => {
      await app.page.keyboard.press('Escape')
      await app.run('exists("kept")')
      expect((await app.consoleEntries()).at(-1)).toEqual({ type: 'output', text: `[1] ${answer}` })
    }
    await app.run('kept <- 1')
    const card = await chosen()
    const path = await card.locator('.font-mono').textContent()
    // Neither a click on the R already in use nor browsing to its path may restart it unasked.
    // Both questions are cancelled, and kept must still exist.
    await card.click()
    await button('Cancel').click()
    await button('Browse for Rscript…').click()
    await app.chooseFile(path)
    await button('Cancel').click()
    await keeps('TRUE')

    // Not an evaluation of the window's own, which would show as busy.
    app.r('cat("hangs\\n"); repeat Sys.sleep(1)').catch(() => {})
    // The printed word proves that the endless loop is about to run, so the restart meets an R
    // that would not end by itself.
    await app.page.getByText('hangs', { exact: true }).waitFor()
    await (await chosen()).click()
    await button('Restart R').click()
    await app.page.getByText('R restarted successfully.').waitFor()
    await keeps('FALSE')
  })
})

describe('layout', () => {
  const divider = (name: string) => app.page.getByRole('separator', { name: `Resize ${name}`, exact: true })

  /** Drags a divider to the window's upper left or lower right corner; gives the size that is then seen. */
  async function dragToCorner(name: string, corner: 0 | 1, side: 'before' | 'after') {
    await divider(name).hover()
    await app.page.mouse.down()
    // Corner 0 is the point (1, 1) and corner 1 is (1439, 899), both just inside a window of 1440
    // by 900.
    await app.page.mouse.move(1 + corner * 1438, 1 + corner * 898, { steps: 2 })
    await app.page.mouse.up()
    return divider(name).evaluate((line, side) => {
      const panel = side === 'before' ? line.previousElementSibling : line.nextElementSibling
      // A vertical divider gives the panel's width in pixels. A horizontal one gives its height as
      // a percentage of the container, so 270 of 900 gives 30.
      if (line.ariaOrientation === 'vertical') return panel?.clientWidth
      return Math.round((100 * (panel?.clientHeight ?? 0)) / (line.parentElement?.clientHeight ?? 0))
    }, side)
  }

  // In ends, the first number is the size after a drag to the upper left and the second after one
  // to the lower right. A panel after its divider grows to the left, so its maximum stands first,
  // as in 700 and 240 for the plots.
  test.each([
    { name: 'editor', toggles: [], side: 'before', ends: [20, 80] },
    { name: 'plots', toggles: ['Toggle Plotting Preview'], side: 'after', ends: [700, 240] },
    { name: 'spatial editor', toggles: ['Toggle Spatial Editor'], side: 'after', ends: [960, 300] },
    { name: 'AI assistant', toggles: ['AI Assistant'], side: 'after', ends: [700, 280] },
    { name: 'help height', toggles: ['Help', 'AI Assistant'], side: 'before', ends: [15, 70] },
    { name: 'help', toggles: ['Help'], side: 'after', ends: [900, 300] },
  ] as const)('the divider of the $name stops at its limits', async ({ name, toggles, side, ends }) => {
    for (const toggle of toggles) await button(toggle).click()
    expect([await dragToCorner(name, 0, side), await dragToCorner(name, 1, side)]).toEqual(ends)
    // A second click closes the panels again, so that the next case starts from the same layout.
    for (const toggle of toggles) await button(toggle).click()
  })

  test('below the help, a divider widens the panel on its left and leaves the last its minimum', async () => {
    const toggles = ['Help', 'Toggle Plotting Preview', 'AI Assistant']
    for (const toggle of toggles) await button(toggle).click()
    await dragToCorner('help', 0, 'after')
    // The help was dragged to its greatest width of 900, and the last panel keeps 280, which
    // leaves 620 for the plots. The precision of -1 allows a difference of less than 5 pixels,
    // enough for the dividers.
    expect(await dragToCorner('plots', 1, 'before')).toBeCloseTo(900 - 280, -1)
    expect(await dragToCorner('plots', 0, 'before')).toBe(240)
    for (const toggle of toggles) await button(toggle).click()
  })

  test('in the first size, open panels leave the editor its width and stay within reach, at any scale', async () => {
    const zoomTo = async (scale: number) => {
      const now = await app.page.evaluate(() => Number.parseFloat(getComputedStyle(document.documentElement).fontSize))
      // A key press changes the scale by 0.1. From 16px to a scale of 1.5 this gives (1.5 - 1) ×
      // 10 = 5 presses, and a negative number means zooming out.
      const steps = Math.round((scale - now / 16) * 10)
      for (let step = 0; step < Math.abs(steps); step++)
        await app.page.keyboard.press(`Control+${steps > 0 ? '=' : '-'}`)
    }
    const region = (name: string) => app.page.getByRole('region', { name, exact: true })
    const isInSight = (name: string) =>
      region(name).evaluate((panel) => {
        const { left, right, top, bottom } = panel.getBoundingClientRect()
        const isUsable = right - left > 200 && bottom - top > 150
        // Scrolled panels lie between two pixels.
        return isUsable && left >= 0 && right <= innerWidth && top > -1 && bottom < innerHeight + 1
      })
    const isUncovered = (text: string) =>
      app.page.getByText(text).evaluate((element) => {
        const { left, top, width, height } = element.getBoundingClientRect()
        // Asks which element lies at the middle of the text. If another panel covers it, that one
        // is found instead.
        return element === document.elementFromPoint(left + width / 2, top + height / 2)
      })
    const panels = {
      Environment: 'Toggle Environment',
      'Spatial editor': 'Toggle Spatial Editor',
      Plots: 'Toggle Plotting Preview',
      Packages: 'Toggle Packages',
      Databases: 'Toggle Database Connections',
      'AI Assistant': 'AI Assistant',
      Help: 'Help',
    }
    // Registered before the window shrinks, so the size is restored even if the test fails
    // halfway.
    onTestFinished(() => app.page.setViewportSize({ width: 1440, height: 900 }))
    await app.page.setViewportSize({ width: 1000, height: 670 })
    // Brings the panels' own sizes back.
    await app.reload()

    for (const scale of [1, 1.5]) {
      await zoomTo(scale)
      // The panels open in the order of the object above and stay open. At index 1, Environment
      // and Spatial editor are both checked, while from index 3 on just the panel opened last is.
      for (const [index, [name, toggle]] of Object.entries(panels).entries()) {
        await button(toggle).click()
        // A panel that has just opened shows itself, and the first three are in sight together.
        for (const shown of index < 3 ? Object.keys(panels).slice(0, index + 1) : [name])
          await expect.poll(() => isInSight(shown), { message: `${shown} beside ${name}, ${scale}` }).toBe(true)
        expect((await region('Editor').boundingBox())?.width).toBeGreaterThanOrEqual(340)
        if (name === 'AI Assistant') expect(await isUncovered('Ask anything about your data or R code.')).toBe(true)
      }
      for (const name of Object.keys(panels)) {
        // With all panels open, not all need to fit at once, but scrolling has to bring any one of
        // them fully into sight.
        await region(name).evaluate((panel) => panel.scrollIntoView({ block: 'nearest' }))
        expect(await isInSight(name), `${name}, ${scale}`).toBe(true)
      }
      for (const toggle of Object.values(panels)) await button(toggle).click()
    }
    // The scale would otherwise stay at 1.5 for the tests that follow.
    await zoomTo(1)
  })

  test('the project menu stays in sight in a window too narrow for the toolbar', async () => {
    onTestFinished(() => app.page.setViewportSize({ width: 1440, height: 900 }))
    await app.page.setViewportSize({ width: 400, height: 400 })
    expect(await projectButton(app).evaluate((button) => button.getBoundingClientRect().right)).toBeLessThan(400)
  })

  test('Ctrl+O opens a file from inside the editor', async () => {
    // The click puts the focus into the editor, so the shortcut has to work from there and not
    // just from the page around it.
    await app.page.locator('.view-line').click()
    await app.page.keyboard.press('Control+o')
    writeFileSync(join(app.dir, 'a.R'), '')
    await app.chooseFile(join(app.dir, 'a.R'))
    await app.page.getByRole('tab', { name: 'a.R', selected: true }).waitFor()
  })
})
