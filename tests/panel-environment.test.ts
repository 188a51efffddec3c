/*
 * Drives the Environment panel against a live R session: listing, searching, renaming, copying,
 * moving, removing, saving, loading, editing and exporting objects. One app serves all tests, and
 * most begin with given(), which clears the variables of earlier tests, runs its own code and has
 * the panel list afresh. Outcomes are largely read back from R through inR(), so that a menu entry
 * is judged by what it did to the session and not just by what the panel shows. Several tests keep
 * objects of one name in different places and pick the row by its depth.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { activeTab, editorText } from './support/editor'
import { GridDriver } from './support/grid'
import { entriesOf, PanelDriver } from './support/panels'

let app: App
let env: PanelDriver

beforeAll(async () => {
  app = await launchApp({ size: { width: 1440, height: 1100 } })
  env = new PanelDriver(app, 'Environment')
  // Remembers the names present at the start, so that .mine() yields what a test has added. ls()
  // skips names with a leading dot, so these helpers are neither listed nor removed.
  await app.r('.own <- ls(); .mine <- function() setdiff(ls(globalenv()), .own)')
})
beforeEach(() => env.show(false))
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

/** Starts from a session that holds only what `code` makes. */
async function given(code: string) {
  await app.r(`rm(list = .mine()); ${code}`)
  await env.show()
  await env.search('')
  // The wait is set up before the click so that a quick answer is not missed. It ends with the
  // response, not with the drawing, so tests still have to wait for rows.
  const listed = app.page.waitForResponse('**/env/list')
  await env.button('Refresh').click()
  await listed
}

/**
 * cat() flattens vectors into one line with spaces between: c(1, 2) and c(9, 2) together read "1 2
 * 9 2".
 */
const inR = (expression: string) => expect.poll(() => app.r(`cat(${expression}, "\\n")`))
const lastError = () => expect.poll(async () => (await entriesOf(app, 'error')).at(-1))

/**
 * Names repeat on purpose: df is a variable, an element of lst and a member of e, while inner and
 * its x exist both globally and inside e. An action on the wrong namesake therefore shows up in R.
 */
const OBJECTS = `df <- data.frame(a = 1:2); \`my data\` <- 1:300; lst <- list(df = 1, 2)
  e <- new.env(); e$df <- "of e"; e$inner <- new.env(); e$inner$x <- "deep"
  inner <- new.env(); inner$x <- "top"`

test('shows what the user made, by class, and finds it by name', async () => {
  // Skips given() and expects the placeholder, so it has to run before any test that leaves
  // variables behind.
  await env.show()
  await expect.poll(() => env.outline()).toEqual(['.GlobalEnv', ' Objects you create appear here.', 'Autoloads'])
  // The lines hold whole statements, so semicolons can join them into a single input.
  await app.run(OBJECTS.replaceAll('\n', ';'))
  await expect
    .poll(async () => (await env.outline()).join())
    .toBe('.GlobalEnv, data.frame,  df, environment,  e,  inner, integer,  my data, list,  lst,Autoloads')
  // 300 integers of 4 bytes make 1200 bytes, plus R's small vector header: 1.2 KB.
  expect(await env.row('my data').innerText()).toBe('my data\ninteger\n1.2 KB\n1 2 3 4 5 ...')

  await env.search('DAT')
  // Case is ignored, and the class is not searched: df, a data.frame, would otherwise match "dat"
  // too.
  expect(await env.outline()).toEqual(['.GlobalEnv', ' my data'])
  await env.button('Show non-user objects').click()
  await env.search('mtcars')
  expect(await env.outline()).toEqual(['package:datasets'])
  // The switch belongs to the shared app and would add rows to the outlines of later tests.
  await env.button('Hide non-user objects').click()
})

test("a table under one of the server's names is the user's: it shows, and a double click opens it", async () => {
  await given('route <- data.frame(stop = "Wiltz")')
  await env.row('route').dblclick()
  expect(await new GridDriver(app).cell(1, 1).textContent()).toBe('Wiltz')
  // given() spares names that were in .own from the start, so a name the server had already would
  // not be cleared by it.
  await app.r('rm(route)')
})

test('renames, copies, moves and removes only the object that was meant', async () => {
  await given(OBJECTS)
  for (const [name, level] of [
    ['e', 3],
    ['inner', 4],
    ['lst', 3],
  ] as const)
    await env.unfold(env.row(name, level))
  // Four listings in a fixed order: the global variables, e, e$inner and the global inner. Each
  // step may change just the parts it is meant to.
  const state = () => inR('.mine(), "|", ls(e), "|", ls(e$inner), "|", ls(inner)')

  await env.choose('x', 'Rename')
  // A reserved word is a legal name in R when quoted with backticks, so the commands built from it
  // must quote it.
  await env.enterName('if')
  await state().toBe('df e inner lst my data | df inner | if | x')
  await env.choose('if', 'Make Copy')
  // A blank entry falls back to the suggested name, if_copy.
  await env.enterName(' ')
  await state().toBe('df e inner lst my data | df inner | if if_copy | x')
  await env.choose('if_copy', 'Move To', 'inner')
  await state().toBe('df e inner lst my data | df inner | if | if_copy x')
  // The target is the inner within e; the step before used the global one, so both namesakes are
  // reached.
  await env.choose('my data', 'Move To', 'e$inner')
  await state().toBe('df e inner lst | df inner | if my data | if_copy x')
  // Two rows named df stand at level 4, in e and in lst. Classes are listed alphabetically,
  // environment before list, so the first belongs to e.
  await env.choose(env.row('df', 4).first(), 'Remove')
  await state().toBe('df e inner lst | inner | if my data | if_copy x')
  expect(await entriesOf(app, 'input')).toContain('> rm("df", envir = e)')

  await expect.poll(() => env.row('df', 4).count()).toBe(1)
  // What remains is the element of the list, where the entries in parentheses, those that would
  // remove, rename, copy or move it, are not on offer.
  expect((await env.menu(env.row('df', 4))).join()).toBe(
    'View/Edit,(Remove),(Rename),(Make Copy),(Move To),Save to database,Export',
  )
})

test.each(['df', 'lst', 'e', 'my data'])('%s is renamed, copied, moved and removed', async (name) => {
  await given(`${OBJECTS}; .original <- get("${name}")`)
  // ls() sorts its result, and "z 1" comes after the other names, so it can simply be appended to
  // them.
  const others = ['df', 'e', 'inner', 'lst', 'my data'].filter((other) => other !== name).join(' ')
  const state = () => inR('.mine(), "|", ls(inner)')
  await env.choose(name, 'Rename')
  await env.enterName('z 1')
  await state().toBe(`${others} z 1 | x`)
  await env.choose('z 1', 'Make Copy')
  // Accepts the suggestion, "z 1_copy", as it stands.
  await app.page.keyboard.press('Enter')
  await env.choose('z 1_copy', 'Move To', 'inner')
  await state().toBe(`${others} z 1 | x z 1_copy`)
  await env.row('z 1_copy').waitFor({ state: 'detached' })
  await env.choose('z 1', 'Remove')
  await state().toBe(`${others} | x z 1_copy`)
  // For e this means the very same environment, since identical() compares environments by
  // reference.
  await inR('identical(inner$`z 1_copy`, .original)').toBe('TRUE')
})

test('an attached environment is not taken for the variable of its name', async () => {
  // attach() puts a copy of e on the search path under the same name. From then on the two are
  // separate, so a rename in one must leave the other alone.
  await given('e <- new.env(); e$x <- function() 1; attach(e)')
  await env.unfold(env.row('e', 1))
  await env.choose('x', 'Rename')
  await env.enterName('y')
  // The variable e still holds x, and the attached copy now holds y.
  await inR('ls(e), ls(as.environment("e"))').toBe('x y')

  await app.r('y <- 0')
  // Level 2 is the y of the attached environment; the global y, made as a decoy, holds 0 and not a
  // function.
  await env.choose(env.row('y', 2), 'View/Edit')
  await expect.poll(() => editorText(app)).toBe('assign("y", function() 1, envir = as.environment("e"))')
  // Clearing variables does not touch the search path, so the attached copy has to be taken off
  // here.
  await app.r('detach("e")')
})

test('the copy of a data.table is a table of its own', async () => {
  await given('dt <- data.table::data.table(a = 1)')
  await env.choose('dt', 'Make Copy')
  await env.enterName('twin')
  await env.row('twin').waitFor()
  // setnames() changes a table in place. After a plain assignment both names would mean one table,
  // and dt would lose its column a as well.
  await app.r('data.table::setnames(twin, "a", "b")')
  await inR('names(dt), names(twin)').toBe('a b')
})

test('a refusal is told, and the name stays to be corrected', async () => {
  // A rename has to create a new binding, which R refuses in a locked environment.
  await given('e <- new.env(); e$x <- 1; lockEnvironment(e)')
  await env.unfold(env.row('e'))
  await env.choose('x', 'Rename')
  await env.enterName('y')
  await lastError().toContain('locked environment')
  expect(await env.panel.getByRole('textbox').inputValue()).toBe('y')

  await env.button('Load').click()
  await app.page.getByRole('menuitem', { name: '.GlobalEnv' }).click()
  // A text file under the .RData ending makes R's load fail with its own message. It must exist
  // before the file is chosen.
  await app.r('writeLines("no data", "broken.RData")')
  await app.chooseFile(join(app.dir, 'broken.RData'))
  await lastError().toContain('bad restore file')
})

test('the keyboard reaches rows and their menus', async () => {
  await given('a <- list(b = 1); z <- list()')
  const press = async (keys: string) => {
    for (const key of keys.split(' ')) await app.page.keyboard.press(key)
  }
  const focused = () => expect.poll(() => app.page.evaluate(() => document.activeElement?.ariaLabel))
  const choose = async (entry: string) => {
    await press('Shift+F10')
    await app.page.getByRole('menuitem', { name: entry }).press('Enter')
  }
  await env.row('z').waitFor()
  await env.button('Load').focus()
  // Down goes from .GlobalEnv to a, the first Right unfolds it and the second steps to its child
  // b. Both variables are lists, so no class heading lies between.
  await press('Tab ArrowDown ArrowRight ArrowRight')
  await focused().toBe('b')
  // The first Left returns to a and the second folds it; left unfolded, a would have Down lead to
  // b instead of z.
  await press('ArrowLeft ArrowLeft ArrowDown')
  await focused().toBe('z')

  await choose('Rename')
  await app.page.keyboard.type('y')
  await press('Enter')
  await focused().toBe('y')
  await choose('Remove')
  // The removed row was the last of its group, so the focus passes to the next row instead of
  // being lost.
  await focused().toBe('Autoloads')
  await inR('.mine()').toBe('a')
})

test('a saved object comes back beside its moved self, and each is edited and exported alone', async () => {
  await given('df <- data.frame(a = 1:2)')
  const file = join(app.dir, 'all.RData')
  await env.button('Save').click()
  await app.page.getByRole('menuitemcheckbox', { name: '.GlobalEnv' }).click()
  await app.page.getByRole('menuitem', { name: 'Save (1)' }).click()
  await app.chooseFile(file)

  await env.button('New Environment').click()
  await env.enterName('e1')
  // Its arrival moves the other rows, from under a pointer too.
  await env.row('e1').waitFor()
  await env.choose('df', 'Move To', 'e1')
  // Without this wait, the old row could be taken for the loaded one further down.
  await env.row('df').waitFor({ state: 'detached' })
  await env.button('Load').click()
  await app.page.getByRole('menuitem', { name: '.GlobalEnv' }).click()
  await app.chooseFile(file)
  await env.row('df', 3).waitFor()

  await env.unfold(env.row('e1'))
  await env.choose(env.row('df', 4), 'View/Edit')
  await new GridDriver(app).edit(1, 1, '9')
  // The loaded df keeps 1 2, while the moved one has its first value changed to 9.
  await inR('df$a, e1$df$a').toBe('1 2 9 2')
  await env.choose(env.row('df', 4), 'Export', 'Export as CSV')
  await app.chooseFile(join(app.dir, 'df.csv'))
  // The export may not have written the file yet; the guard then prints nothing and the poll tries
  // again.
  await inR('if (file.exists("df.csv")) readLines("df.csv")').toBe('"a" 9 2')

  for (const [name, row] of [
    ['Packages', 'stats'],
    ['Databases', 'Recent'],
  ] as const) {
    const other = new PanelDriver(app, name)
    await other.show()
    await other.search(row)
    await other.row(row).waitFor()
    await other.show(false)
  }
})

test('a listing that a newer change has overtaken is not shown', async () => {
  await given('old <- 1')
  await app.page.route(
    '**/env/list',
    async (route) => {
      // Takes a listing that knows only old, lets new be made and shown, and then delivers the
      // outdated answer, which must not wipe new from the panel.
      const response = await route.fetch()
      await app.r('new <- 2')
      await env.row('new').waitFor()
      await route.fulfill({ response })
    },
    { times: 1 },
  )
  await Promise.all([app.page.waitForResponse('**/env/list'), env.button('Refresh').click()])
  await env.button('Refresh').locator('.animate-spin').waitFor({ state: 'detached' })
  expect(await env.outline()).toEqual(['.GlobalEnv', ' new', ' old', 'Autoloads'])
})

test('a data tab follows the class of its object', async () => {
  await given('v <- 1:3')
  await env.choose('v', 'View/Edit')
  await app.run('v <- data.frame(v)')
  // The menu has to act on the new class, so the row must have caught up first.
  await env.row('v').getByText('data.frame').waitFor()
  await env.choose('v', 'View/Edit')
  await expect.poll(() => new GridDriver(app).title()).toBe('v — data.frame — 3 x 1')
})

test('a function is edited where it lives, keeps unsaved edits, and is exported with its comments', async () => {
  await given('f <- function() "global"; e <- new.env(); e$f <- function() {\n  1L # one\n}')
  await env.unfold(env.row('e'))
  await env.choose(env.row('f', 4), 'Export as .R file')
  await app.chooseFile(join(app.dir, 'f.R'))
  await inR('file.exists("f.R")').toBe('TRUE')
  // The exported text assigns to plain f, without the e$ that the editor shows, and keeps the
  // comment from the source.
  expect(readFileSync(join(app.dir, 'f.R'), 'utf8')).toBe('f <- function() {\n  1L # one\n}\n\n')

  await env.choose(env.row('f', 4), 'View/Edit')
  await expect.poll(() => editorText(app)).toBe('e$f <- function() {\n  1L # one\n}')
  await app.page.locator('.view-line', { hasText: 'one' }).click()
  // Home goes to the first character after the indent, so typing 4 turns 1L into 41L.
  await app.page.keyboard.press('Home')
  await app.page.keyboard.type('4')
  await app.page.getByRole('tab', { name: 'Untitled-1' }).click()
  // Asking again for the same function must return to its tab with the unsaved 41L, not load 1L
  // from R anew.
  await env.choose(env.row('f', 4), 'View/Edit')
  await expect.poll(() => activeTab(app).innerText()).toContain('f()')
  await app.page.locator('.view-line', { hasText: '41L' }).click()
  await app.page.keyboard.press('Control+s')
  // The global f has the same name and must be untouched by the save.
  await inR('f(), e$f()').toBe('global 41')
})

test('an edited function keeps the values that it was made with', async () => {
  await given('add <- local({ base <- 40; function(x) base + x })')
  await env.choose('add', 'View/Edit')
  await app.page.locator('.view-line', { hasText: 'base' }).click()
  await app.page.keyboard.press('Control+s')
  // base exists only in the environment the function was made in. A save that defined add afresh
  // in the global environment would lose it, and 40 + 2 could not be computed.
  await inR('add(2)').toBe('42')
})

test.each([
  ['grouped', 'dplyr::group_by(cars, speed)', 'grouped_df — 50 x 2'],
  ['chicks', 'ChickWeight', 'nfnGroupedData — 578 x 4'],
])('%s is a data frame like any other, and an edit keeps its class', async (name, code, title) => {
  // Records the full class vector before the edit, as the title shows just its first entry.
  await given(`${name} <- ${code}; .class <- class(${name})`)
  await expect.poll(() => env.row(name).innerText()).toContain(title.split(' ')[0])
  expect(await env.menu(env.row(name))).toContain('Export')
  await env.choose(name, 'View/Edit')
  const grid = new GridDriver(app)
  await expect.poll(() => grid.title()).toBe(`${name} — ${title}`)
  await grid.edit(1, 2, '7')
  // The edit went to row 1 of column 2, which for grouped is dist and not the grouping column
  // speed.
  await inR(`${name}[[2]][1], identical(class(${name}), .class)`).toBe('7 TRUE')
})
