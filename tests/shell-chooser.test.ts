/*
 * Drives the file chooser window with keys and clicks, and compares what the page's pending
 * `desktopBridge.dialog` call resolves to with paths in the app's folder. The tests share one app
 * and run in order, so whatever one of them leaves on the disk is there for the next. A test opens
 * a dialog, acts on its window, and awaits the answer last, since that settles only when the
 * dialog ends. The final test makes the application quit, so it has to stay final.
 */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { writeFiles } from './support/scratch'

let app: App
beforeAll(async () => {
  app = await launchApp()
  // The names cover the cases below: a hidden file, one that isn't a script, an extension in
  // either case, numbers of one and two digits, and `part2` without an extension beside `part2.r`.
  const names = ['analysis.R', 'notes.txt', '.hidden.R', 'Documents/part10.R', 'Documents/part2.r', 'Documents/part2']
  writeFiles(app.dir, Object.fromEntries(names.map((name) => [name, 'x'])))
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

async function openDialog(operation: 'openFile' | 'saveFile' | 'openDirectory') {
  // Not awaited, because the answer comes only when the dialog ends. It is returned inside an
  // object for the same reason: an async function that returned the bare promise would wait for
  // it.
  const chosen = app.page.evaluate((operation) => desktopBridge.dialog[operation](), operation)
  const window = await app.window('/chooser/')
  await window.getByRole('navigation', { name: 'Places' }).getByText('Home').click()
  const rows = window.getByRole('listbox').getByRole('option')
  const names = () => rows.evaluateAll((all) => all.map((row) => row.ariaLabel))
  // The list fills after the click, so keys typed before this could meet an empty list.
  await expect.poll(names).toContain('Documents')
  // The key that ends the dialog finds its window closing.
  const lastKey = (key: string) => window.keyboard.press(key).catch(() => {})
  return { chosen, window, names, lastKey }
}

test('a file is found and opened with the keyboard', async () => {
  const { chosen, window, names, lastKey } = await openDialog('openFile')
  expect(await window.title()).toBe('Open R Script')
  // The filter leaves out `notes.txt`, `.hidden.R` is hidden, and the folder comes before the
  // file.
  expect(await names()).toEqual(['Documents', 'analysis.R'])
  await window.keyboard.type('doc')
  await expect.poll(names).toEqual(['Documents'])
  for (const key of ['ArrowDown', 'Enter']) await window.keyboard.press(key)
  // Numbers sort by value, so 2 comes before 10, where a plain text sort would put `part10.R`
  // first. The filter takes `.r` as well as `.R`, and leaves out `part2`, which has no extension.
  await expect.poll(names).toEqual(['part2.r', 'part10.R'])
  // The first press reaches `part2.r`, the second `part10.R`.
  for (const key of ['ArrowDown', 'ArrowDown']) await window.keyboard.press(key)
  await lastKey('Enter')
  expect(await chosen).toBe(join(app.dir, 'Documents', 'part10.R'))
})

test.each([
  ['1', 'part10.R'],
  ['2', 'part2'],
])('Enter takes the only match, unless something is called just as typed: part%s', async (end, file) => {
  const { chosen, window, names, lastKey } = await openDialog('openFile')
  // Only `Documents` matches `docu`, so Enter goes into that folder.
  await window.keyboard.type('docu\n')
  await expect.poll(names).toEqual(['part2.r', 'part10.R'])
  // `part` matches two rows and is no file's full name, so Enter is refused. The text stays in the
  // field, and the next key makes it `part1` or `part2`. `part1` leaves `part10.R` as the only
  // match. `part2` matches the row `part2.r`, but the file called exactly `part2` wins, although
  // the filter doesn't list it.
  await window.keyboard.type('part\n')
  await window.getByText('There is no file').waitFor()
  await window.keyboard.type(end)
  await lastKey('Enter')
  expect(await chosen).toBe(join(app.dir, 'Documents', file))
})

test('filters show more, a missing file is refused, and closing the window cancels', async () => {
  const { chosen, window, names } = await openDialog('openFile')
  await window.getByLabel('File type').selectOption('All Files')
  await window.getByRole('button', { name: 'Show hidden files' }).click()
  await expect.poll(names).toEqual(expect.arrayContaining(['notes.txt', '.hidden.R']))
  // The refusal leaves the dialog open, so there is still a window to close below.
  await expect(app.chooseFile('missing.R')).rejects.toThrow('There is no file')
  await window.close()
  expect(await chosen).toBeNull()
})

test('saving asks before it replaces, also when only the added extension makes the clash', async () => {
  const { chosen, window, lastKey } = await openDialog('saveFile')
  await window.keyboard.type('analysis\n')
  // A trial click only checks that the name could be clicked, that is, visible and not covered. It
  // answers nothing.
  await window.getByRole('dialog', { name: 'Replace File?' }).getByText('analysis.R').click({ trial: true })
  // Escape ends the question but not the dialog, and the typed name stays. So one Enter asks
  // again, and the next one confirms.
  await window.keyboard.press('Escape')
  await window.getByRole('dialog').waitFor({ state: 'detached' })
  await window.keyboard.press('Enter')
  await window.getByRole('button', { name: 'Replace' }).waitFor()
  await lastKey('Enter')
  expect(await chosen).toBe(join(app.dir, 'analysis.R'))
})

test('a folder is made and chosen', async () => {
  const { chosen, window, lastKey } = await openDialog('openDirectory')
  await window.getByRole('button', { name: 'New Folder' }).click()
  await window.keyboard.type('Documents\n')
  await window.getByText('"Documents" exists already.').waitFor()
  // The refused name is still in the field, so this makes it `Documents 2`. Enter then creates the
  // folder and goes into it, and a further Enter chooses the folder that is shown.
  await window.keyboard.type(' 2\n')
  await window.getByRole('navigation', { name: 'Path' }).getByText('Documents 2').waitFor()
  await lastKey('Enter')
  expect(await chosen).toBe(join(app.dir, 'Documents 2'))
  expect(statSync(join(app.dir, 'Documents 2')).isDirectory()).toBe(true)
})

test('of those who ask while a dialog is open, the last gets the answer', async () => {
  const save = await openDialog('saveFile')
  const first = app.page.evaluate(() => desktopBridge.dialog.openFile())
  // Asking again closes the earlier dialog. Until its window is gone, a search for a chooser
  // window could still find it.
  await expect.poll(() => save.window.isClosed()).toBe(true)
  const second = await openDialog('openFile')
  await app.chooseFile(join(app.dir, 'analysis.R'))
  // The two that were displaced get null, as if cancelled, so no caller is left waiting.
  expect(await Promise.all([save.chosen, first, second.chosen])).toEqual([null, null, join(app.dir, 'analysis.R')])
  expect(app.windows()).toHaveLength(1)
})

test('an open dialog does not keep the application from quitting', async () => {
  // `void` drops the promise. Otherwise `evaluate` would wait for an answer that nobody gives.
  await app.page.evaluate(() => void desktopBridge.dialog.openFile())
  await app.window('/chooser/')
  await app.requestClose()
  await app.shell.exited()
})
