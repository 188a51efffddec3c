/*
 * Drives the script editor of one running app by key presses and clicks, and checks completion,
 * running code, saving and the creation of data objects. `app` is launched once and shared, so R
 * objects and open tabs carry over: `df` is made in the first test and used by the next ones, and
 * a tab seeded at launch waits for the saving tests. The order of the tests is therefore part of
 * their setup. The app answers asynchronously, so where a result needs time, the editor, tab
 * title, console or file is polled until it fits.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import type { EditorTab } from '@/core/stores/editor'
import { type App, launchApp } from './support/app'
import { activeTab, completions, cursorLine, editorText, newScript, offered, openScript } from './support/editor'
import { GridDriver } from './support/grid'
import { entriesOf, PanelDriver } from './support/panels'

/**
 * Seeded as a tab that an earlier session left unsaved. `content` differs from `savedContent` and
 * ends in an operator, so R can't parse it: saving has to fail until the test adds ` 3`, after
 * which `f()` gives 2 + 3 = 5.
 */
const EDITED_FUNCTION: EditorTab = {
  id: 'edited',
  type: 'function-editor',
  fileName: 'f()',
  filePath: null,
  content: 'f <- function() 2 +',
  savedContent: 'f <- function() 1',
  isDirty: true,
  objectName: 'f',
  envName: '.GlobalEnv',
  objectClass: 'function',
  accessPath: 'f',
}

let app: App
beforeAll(async () => {
  app = await launchApp({ userDataFiles: { 'object-tabs.json': { tabs: [EDITED_FUNCTION] } } })
})
afterAll(() => app?.close())
afterEach(() => expect(app.errors).toEqual([]))

const press = (key: string) => app.page.keyboard.press(key)
const type = (text: string) => app.page.keyboard.type(text)
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
/**
 * Fires the event at the button without moving the mouse or the focus, so the key presses that
 * follow still go to the editor.
 */
const clearConsole = () => button('Clear console').dispatchEvent('click')
const untilBusy = (busy: boolean) => app.page.locator(`[aria-label="R Console"][aria-busy="${busy}"]`).waitFor()
const lastEntry = async () => (await app.consoleEntries()).at(-1)
const tabTitle = () => activeTab(app).textContent()

async function retype(text: string) {
  await press('Control+a')
  await press('Backspace')
  await type(text)
}

/** R code that keeps R busy until `release` is called. */
const HOLD = '{ while (!file.exists("go")) Sys.sleep(0.02); unlink("go") }'
/**
 * Creates the file in `app.dir`, where the relative path in `HOLD` has to lead. `HOLD` deletes it
 * on going on, so one call ends one hold and the next script with `HOLD` blocks again.
 */
const release = () => writeFileSync(join(app.dir, 'go'), '')

describe('completion', () => {
  // First, while the window knows nothing of the session yet.
  test('knows the session although a line was run before anything was typed', async () => {
    await openScript(app, 'people.R', 'df <- data.frame(height = 1:3, name = letters[1:3])\n')
    await press('Control+Enter')
    await expect.poll(() => cursorLine(app)).toBe(2)
    await type('medi')
    await expect.poll(() => offered(app)).toContain('median')
    await retype('df$')
    await expect.poll(() => offered(app)).toEqual(['name', 'height'])
    await retype('df |> subset(')
    await expect.poll(async () => (await offered(app)).slice(0, 2)).toEqual(['name', 'height'])
    await retype('library(')
    await expect.poll(() => offered(app)).toContain('stats')
    await type('httpu')
    await press('Tab')
    await expect.poll(() => editorText(app)).toBe('library(httpuv)')
    await retype('handle_exec')
    expect(await offered(app)).not.toContain('handle_execute')
  })

  test('learns of new columns and newly attached packages', async () => {
    await app.run('df$`my col` <- 0; library(tools); library(terra)')
    await newScript(app)
    await type('toTitleC')
    await expect.poll(() => offered(app)).toContain('toTitleCase')
    await retype('terra::ras')
    await expect.poll(() => offered(app)).toContain('rast')
    await press('Enter')
    await expect.poll(() => editorText(app)).toBe('terra::rast()')
    await retype('df$my')
    // Choosing the column replaces the typed `my` by the name in backticks, as its blank requires.
    // One undo then has to take back the whole insertion and end at `df$my`.
    await completions(app).getByRole('option', { name: 'my col' }).click()
    await expect.poll(() => editorText(app)).toBe('df$`my col`')
    await press('Control+z')
    await expect.poll(() => editorText(app)).toBe('df$my')
  })

  test('leaves finished words as they are typed, and an indented block as it is', async () => {
    // Each line ends in a finished word for which suggestions still open. The wait before Enter
    // matters: with the list open, Enter must break the line and not put in a suggestion.
    const script = ['x = pi', 'm <- function(form) form', 'n <- df$height', 'k <- stats::median']
    await newScript(app)
    for (const line of script) {
      await type(line)
      await completions(app).waitFor()
      await press('Enter')
    }
    // `me` could be completed, yet with everything selected Tab must indent instead: two presses
    // put four spaces before each of the five lines, and `me` stays `me`.
    await type('me')
    for (const key of ['Control+a', 'Tab', 'Tab']) await press(key)
    await expect.poll(() => editorText(app)).toBe([...script, 'me'].map((line) => `    ${line}`).join('\n'))
  })

  test('an answer that comes after a change of script opens nothing there', async () => {
    await app.run('df$age <- 0')
    await newScript(app)
    await type('untouched ')
    const other = app.page.getByRole('tab', { name: (await tabTitle()) ?? '' })
    await openScript(app, 'busy.R', `${HOLD}\n`)
    await press('Shift+Enter')
    await untilBusy(true)
    await press('Control+End')
    // The listener is set up before the typing that causes the request, or a quick answer could be
    // missed. It is awaited after the tab has changed and R is released, so the check below comes
    // once the late answer has arrived.
    const columns = app.page.waitForEvent(
      'requestfinished',
      (request) => request.url().endsWith('/object/dataframe') && request.method() === 'POST',
    )
    await type('df$')
    await other.click()
    release()
    await columns
    expect(await offered(app)).toEqual([])
    await press('Enter')
    await expect.poll(() => editorText(app)).toBe('untouched \n')
  })
})

describe('running a script', () => {
  // Expects the same three lines in the active tab, typed or read from a file. The first run takes
  // both lines of the assignment and moves the cursor to 3; the second runs `mean(x)`, and with
  // nothing after it the cursor stays. The console is cleared first because its entries are
  // compared as a whole.
  async function stepThroughBothStatements() {
    await clearConsole()
    await press('Control+Home')
    await expect.poll(() => cursorLine(app)).toBe(1)
    await press('Control+Enter')
    await expect.poll(() => cursorLine(app)).toBe(3)
    await press('Control+Enter')
    await expect
      .poll(() => app.consoleEntries())
      .toEqual([
        { type: 'input', text: '> x <- c(1, 2,\n  3)' },
        { type: 'input', text: '> mean(x)' },
        { type: 'output', text: '[1] 2' },
      ])
    expect(await cursorLine(app)).toBe(3)
  }

  test('statement by statement, as typed', async () => {
    await newScript(app)
    await type('x <- c(1, 2,\n  3)')
    await press('Control+End')
    await type('\nmean(x)')
    await stepThroughBothStatements()
  })

  test('statement by statement, from a file with CRLF, which it keeps', async () => {
    const path = await openScript(app, 'windows.R', 'x <- c(1, 2,\r\n  3)\r\nmean(x)')
    await stepThroughBothStatements()
    expect(await tabTitle()).toBe('windows.R')
    await press('End')
    await type('\n1')
    await press('Control+s')
    await expect.poll(() => readFileSync(path, 'utf8')).toBe('x <- c(1, 2,\r\n  3)\r\nmean(x)\r\n1')
  })

  test('never a body without its condition, however often', async () => {
    await openScript(app, 'condition.R', 'if (FALSE) 1 else\n  2\nif (FALSE)\n  3')
    await clearConsole()
    for (const line of [3, 3, 3]) {
      await press('Control+Enter')
      await expect.poll(() => cursorLine(app)).toBe(line)
    }
    await app.run('4')
    const shown = (await app.consoleEntries()).filter(({ type }) => type === 'output')
    expect(shown.map(({ text }) => text)).toEqual(['[1] 2', '[1] 4'])
  })

  test('a selection, a line or all of it', async () => {
    await openScript(app, 'parts.R', '10 + 1\n20 + 2')
    await press('Shift+Enter')
    await expect.poll(lastEntry).toEqual({ type: 'output', text: '[1] 11' })
    await press('Shift+ArrowRight')
    await press('Shift+Enter')
    await expect.poll(lastEntry).toEqual({ type: 'output', text: '[1] 1' })
    await press('Home')
    await press('Shift+ArrowDown')
    await press('Control+Enter')
    await expect.poll(lastEntry).toEqual({ type: 'output', text: '[1] 11' })
    await press('Control+a')
    await press('Control+Enter')
    await expect.poll(lastEntry).toEqual({ type: 'output', text: '[1] 22' })
    expect((await entriesOf(app, 'input')).at(-1)).toBe('> 10 + 1\n20 + 2')
    await button('Run All').click()
    await expect.poll(lastEntry).toEqual({ type: 'output', text: '[1] 22' })
  })

  test('each statement once and in order, however quick the presses', async () => {
    await openScript(app, 'quick.R', `${HOLD}\nq <- 8\nq <- q / 2\nq <- q - 1\nq\n`)
    // The presses come while `HOLD` still blocks R, so the later statements have to wait. Run once
    // each and in turn they give 8 / 2 - 1 = 3; halving twice would end at 1, subtracting before
    // halving at 3.5.
    for (let n = 0; n < 5; n++) await press('Control+Enter')
    await expect.poll(() => cursorLine(app)).toBe(6)
    release()
    await untilBusy(false)
    await expect.poll(lastEntry).toEqual({ type: 'output', text: '[1] 3' })
  })

  test('leaves the cursor to whoever typed on during the run', async () => {
    await openScript(app, 'slow.R', `${HOLD}\n\n`)
    await press('Control+Enter')
    await untilBusy(true)
    // Goes to the empty third line while R is busy. If the end of the run moved the cursor, the
    // `2` typed afterwards would not land next to the `1`.
    await press('Control+End')
    await type('1')
    release()
    await untilBusy(false)
    await type('2')
    await expect.poll(() => editorText(app)).toMatch(/\n\n12$/)
  })
})

describe('saving', () => {
  test('what is typed while the dialog is open is saved too', async () => {
    await newScript(app)
    await type('1 + ')
    await press('Control+s')
    // Typing waits for the chooser, so the `2` comes after the save was asked for. The file has to
    // get the text as it stands when the path is chosen.
    await app.window('/chooser/')
    await type('2')
    const path = join(app.dir, 'typed.R')
    await app.chooseFile(path)
    await expect.poll(tabTitle).toBe('typed.R')
    expect([readFileSync(path, 'utf8'), await editorText(app)]).toEqual(['1 + 2', '1 + 2'])
  })

  test('a file changed elsewhere is read anew when opened, and overwritten only after a question', async () => {
    await openScript(app, 'shared.R', 'first')
    await newScript(app)
    const path = await openScript(app, 'shared.R', 'second')
    await expect.poll(() => editorText(app)).toBe('second')
    expect(await tabTitle()).toBe('shared.R')

    await retype('1')
    // The file now differs from what the tab last read. Cancel must not count as consent: the
    // second attempt asks again, and while the question is open the disk still holds `third`.
    writeFileSync(path, 'third')
    await press('Control+s')
    await button('Cancel').click()
    await button('Save (Ctrl+S)').click()
    await button('Overwrite').waitFor()
    expect(readFileSync(path, 'utf8')).toBe('third')
    await button('Overwrite').click()
    await expect.poll(tabTitle).toBe('shared.R')
    expect(readFileSync(path, 'utf8')).toBe('1')
  })

  test('closing a tab asks about unsaved text, and a cancelled save keeps the tab', async () => {
    const path = await openScript(app, 'closing.R', '')
    const question = app.page.getByRole('dialog', { name: 'Unsaved changes' })
    await type('1')
    await press('Control+w')
    expect(await question.textContent()).not.toContain('always kept')
    await button('Cancel').click()
    await button('Close closing.R').click()
    await question.getByRole('button', { name: 'Save', exact: true }).click()
    await button('Close closing.R').waitFor({ state: 'detached' })
    expect(readFileSync(path, 'utf8')).toBe('1')

    await newScript(app)
    const closeMark = button(`Close ${await tabTitle()}`)
    await type('2')
    await closeMark.click()
    await question.getByRole('button', { name: 'Save', exact: true }).click()
    // This script has no path yet, so Save asks for one, and null dismisses the chooser. The tab
    // must still be there for its mark to be clicked again.
    await app.chooseFile(null)
    await closeMark.click()
    await button("Don't Save").click()
    await closeMark.waitFor({ state: 'detached' })
  })

  test('an edited function outlives its session, is saved into the new one and follows a redefinition', async () => {
    await app.page.getByRole('tab', { name: 'f()' }).click()
    await expect.poll(() => editorText(app)).toBe('f <- function() 2 +')
    await press('Control+s')
    await expect.poll(lastEntry).toMatchObject({ type: 'error' })
    expect(await tabTitle()).toBe('f()*')
    await press('End')
    await type(' 3')
    await press('Control+s')
    await expect.poll(tabTitle).toBe('f()')
    expect(await app.r('f()')).toBe('[1] 5')

    await app.run('f <- function() "anew"')
    const environment = new PanelDriver(app, 'Environment')
    await environment.show()
    await environment.choose(environment.row('f'), 'View/Edit')
    await expect.poll(() => editorText(app)).toBe('f <- function() "anew"')
    expect(await tabTitle()).toBe('f()')
    await environment.show(false)
  })

  test('text from elsewhere is shown, saved and can be undone', async () => {
    const path = await openScript(app, 'recorded.R', '# notes')
    await button('Record Console').click()
    await button('Start Recording').click()
    await app.run('y <- 1')
    await button('Stop Recording').click()
    // Recording was worked by buttons outside the text; the click puts the focus back so that
    // saving and undo reach the editor.
    await app.page.locator('.view-lines').click()
    await expect.poll(() => editorText(app)).toBe('# notes\ny <- 1')
    await press('Control+s')
    await expect.poll(() => readFileSync(path, 'utf8')).toBe('# notes\ny <- 1')
    await press('Control+z')
    await expect.poll(() => editorText(app)).toBe('# notes')
  })
})

test('a data.table of one geometry is created and opened', async () => {
  await button('Create data object').click()
  await app.page.getByRole('menuitem', { name: 'Create data.table' }).click()
  const dialog = app.page.getByRole('dialog', { name: 'Create data.table' })
  await button('Create').click()
  expect(await dialog.getByRole('alert').textContent()).toBe('Variable name is required')

  await dialog.getByLabel('Variable name').fill(' places ')
  await dialog.getByLabel('Type', { exact: true }).selectOption('sf')
  await dialog.getByLabel('Set as sf geometry column').check()
  const formula = dialog.getByPlaceholder('e.g. sf::st_as_sfc')
  // An error that R raises in the formula is shown in the dialog, which stays open with its
  // entries, so the next attempt changes just the formula and the CRS.
  await formula.fill('stop("no good")')
  await button('Create').click()
  await expect.poll(() => dialog.getByRole('alert').textContent()).toContain('no good')

  await formula.clear()
  await dialog.getByLabel('CRS (EPSG)').fill('EPSG:3301')
  await button('Create').click()
  await expect.poll(tabTitle).toBe('places [sf]')
  expect(await app.r('cat(nrow(places), inherits(places$col1, "sfc"), sf::st_crs(places)$epsg)')).toBe('1 TRUE 3301')
})

test('what is created under the name of an open tab is shown there, of whatever kind', async () => {
  const grid = new GridDriver(app)
  const create = async (kind: string, type: string, formula: string) => {
    await button('Create data object').click()
    await app.page.getByRole('menuitem', { name: `Create ${kind}` }).click()
    const dialog = app.page.getByRole('dialog', { name: `Create ${kind}` })
    await dialog.getByLabel('Variable name').fill('thing')
    await dialog.getByLabel('Type', { exact: true }).selectOption(type)
    await dialog.getByPlaceholder('e.g. seq').fill(formula)
    await button('Create').click()
  }
  // The rows build on each other, since they all create `thing`. A second object of the same kind
  // leaves the title as it was, so there the cell alone tells that the tab was refreshed; a new
  // kind has to change the title as well.
  for (const [kind, type, formula, title, cell] of [
    ['data.frame', 'numeric', '1', 'thing [data.frame]', '1'],
    ['data.frame', 'numeric', '2', 'thing [data.frame]', '2'],
    ['matrix', 'numeric', '3', 'thing [matrix]', '3'],
    ['matrix', 'numeric', '4', 'thing [matrix]', '4'],
    ['vector', 'Date', 'as.Date("2026-05-01")', 'thing [Date]', '2026-05-01'],
  ] as const) {
    await create(kind, type, formula)
    await expect.poll(tabTitle).toBe(title)
    await expect.poll(() => grid.column(1)).toEqual([cell])
  }
})
