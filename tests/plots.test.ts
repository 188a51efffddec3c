/*
 * Checks the Plots pane of one launched app: paging through plots, exporting them to PDF and
 * showing interactive widgets. The tests share the app and run in order, so the exports use a plot
 * that the first test drew. The export tests read the resulting file from disk instead of relying
 * on the dialog alone.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'

let app: App
beforeAll(async () => {
  app = await launchApp()
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

const pane = () => app.page.getByRole('region', { name: 'Plots' })
const button = (name: string) => pane().getByRole('button', { name })
/**
 * The image source serves as the identity of a plot: two equal values mean that the same plot is
 * shown.
 */
const shownPlot = () => pane().getByRole('img', { name: 'R plot' }).getAttribute('src')

test('the pane opens for plots and pages through them', async () => {
  await app.run('plot(1:3)')
  const first = await shownPlot()
  await app.run('hist(islands); barplot(1:4)')
  // The counter has to reach the third plot before the source is read, or the comparison could
  // still see an earlier one.
  await pane().getByText('3 / 3').waitFor()
  expect(await shownPlot()).not.toBe(first)
  expect(await button('Next plot').isDisabled()).toBe(true)

  await button('Previous plot').click()
  await button('Previous plot').click()
  await pane().getByText('1 / 3').waitFor()
  expect(await shownPlot()).toBe(first)
  expect(await button('Previous plot').isDisabled()).toBe(true)
})

test('an export into a missing folder says so, and once corrected gives a PDF of 7 by 5 inches', async () => {
  await button('Export plot').click()
  const dialog = app.page.getByRole('dialog', { name: 'Export Plot' })
  const preview = dialog.getByRole('img', { name: 'Plot preview' })
  // An image that has not loaded has a natural width of 0, so the poll also waits for the preview
  // to arrive.
  await expect.poll(() => preview.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(2100)

  await dialog.getByRole('button', { name: 'PDF' }).click()
  await dialog.getByPlaceholder('Working dir').fill(join(app.dir, 'nowhere'))
  await dialog.getByRole('button', { name: 'Export' }).click()
  expect(await dialog.getByRole('alert').textContent()).toContain('no such file or directory')

  // An empty folder field means R's working folder, here app.dir, and Enter in the field does the
  // work of the Export button.
  await dialog.getByPlaceholder('Working dir').fill('')
  await app.page.keyboard.press('Enter')
  await dialog.waitFor({ state: 'detached' })
  // A PDF point is 1/72 inch, so 7 × 72 = 504 and 5 × 72 = 360. The test needs the pdfinfo program
  // on the machine.
  expect(execFileSync('pdfinfo', [join(app.dir, 'plot.pdf')], { encoding: 'utf8' })).toContain('504 x 360 pts')
})

test("an export goes to R's working folder, and replaces a file only when told to", async () => {
  const target = join(app.dir, 'proj', 'plot.pdf')
  mkdirSync(join(app.dir, 'proj'))
  writeFileSync(target, 'older')
  await app.r('setwd("proj")')
  await button('Export plot').click()
  const dialog = app.page.getByRole('dialog', { name: 'Export Plot' })
  const question = app.page.getByRole('dialog', { name: 'Replace this file?' })

  await dialog.getByRole('button', { name: 'Export' }).click()
  expect(await question.textContent()).toContain(target)
  // Cancel closes the question but leaves the export dialog, so that Export can be pressed again.
  await question.getByRole('button', { name: 'Cancel' }).click()
  await dialog.getByRole('button', { name: 'Export' }).click()
  await question.waitFor()
  expect(readFileSync(target, 'latin1')).toBe('older')

  // Enter goes to the focused element, so the key must wait until Replace has the focus.
  await question.getByRole('button', { name: 'Replace' }).and(app.page.locator(':focus')).waitFor()
  await app.page.keyboard.press('Enter')
  await expect.poll(() => app.page.getByRole('dialog').count()).toBe(0)
  // Read as latin1, each byte becomes one character, so binary PDF data can be matched as text.
  expect(readFileSync(target, 'latin1')).toMatch(/^%PDF/)
})

test('a widget brings its tab forward, and a later plot leaves it there', async () => {
  await app.run('plotly::plot_ly(x = 1:3, y = 3:1, type = "bar")')
  // The widget is drawn inside a frame of its own, so its content has to be sought there and not
  // in the pane.
  await pane().frameLocator('iframe[title="Active View"]').locator('.main-svg').first().waitFor()
  await app.run('plot(2)')
  expect(await pane().getByRole('tab', { selected: true }).textContent()).toBe('Active Views (1)')
})
