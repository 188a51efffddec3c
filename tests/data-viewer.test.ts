/*
 * Works the data grid of one launched app like a user and checks, in R or in the grid itself, what
 * each gesture did to the table. A typical test brings a table to the front, types, drags or picks
 * from a menu, and then polls until the result arrives, because writes travel to R and back
 * asynchronously. The R objects are created once and keep their changes, so the order of the tests
 * matters: `df`, `sorted` and `few` are used again in the state an earlier test left.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { newScript } from './support/editor'
import { GridDriver } from './support/grid'
import { openInViewer, showInViewer } from './support/objects'

let app: App
let grid: GridDriver

beforeAll(async () => {
  app = await launchApp()
  grid = new GridDriver(app)
  // Some fixtures carry a detail that a test turns on: `my data` exists both globally and in `e`,
  // `names(nameless) <- "a"` leaves the other three names NA, and `[c(3, 1, 2)]` moves the
  // geometry of `pts` from last to first.
  await app.r(`
    long <- data.frame(id = 1:1500, x = 1:1500 / 4, s = "a", d = as.Date("2020-01-01"), l = TRUE, f = factor("u"))
    huge <- data.frame(id = seq_len(3e6))
    df <- data.frame(f = factor(c(10, 20)), price = c(1.5, 2), s = c("a", "b"))
    tb <- tibble::as_tibble(df)
    dt <- data.table::as.data.table(df)
    counts <- data.table::data.table(n = 1:2)
    few <- data.frame(s = letters[1:6])
    lst <- list(df = data.frame(a = 1:2))
    unnamed <- list(0, data.frame(a = 1:2))
    e <- new.env()
    e[["my data"]] <- \`my data\` <- data.frame(a = 1:2)
    shuffled <- sorted <- data.frame(s = c("c", "a", "b"), n = 1:3)
    marks <- data.frame(s = letters[1:4], ok = TRUE)
    stamps <- data.frame(t = .POSIXct(c(1, 2.25), "UTC"), n = 0)
    wide <- as.data.frame(matrix(0, 3, 300))
    notes <- data.frame(text = c("one\\r\\ntwo", "NA"))
    nameless <- latin <- data.frame(a = 1:2, b = 3:4, c = 5:6, d = 7:8)
    names(nameless) <- "a"
    names(latin)[2:4] <- paste0(rawToChar(as.raw(c(0x48, 0xf6))), 1:3)
    m <- matrix(FALSE, 2, 2)
    v <- factor(c("lo", "hi", "lo"))
    pts <- sf::st_sf(geom = sf::st_sfc(sf::st_point(1:2), sf::st_point(3:4), crs = 4326), a = 1:2, b = 3:4)[c(3, 1, 2)]`)
  // `long` has to be in front afterwards, since the first test reads its title without showing it.
  await openInViewer(
    app,
    'long',
    ...['huge', 'df', 'tb', 'dt', 'counts', 'few', 'sorted', 'shuffled', 'stamps', 'wide', 'notes', 'm', 'v', 'pts'],
    ...['nameless', 'latin', 'marks'],
    { name: 'lst', accessPath: 'lst$df' },
    { name: 'unnamed', accessPath: 'unnamed[[2]]' },
    { name: 'my data', envName: 'e' },
  )
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

/**
 * `cat` joins several comma-separated expressions into one line with blanks between. It prints a
 * factor as its integer codes, so callers pass factors through `as.character`.
 */
const inR = (expression: string) => expect.poll(() => app.r(`cat(${expression}, "\\n")`))
/**
 * Takes the newest entry of a type, whichever test caused it, so the expected text must be
 * particular to the caller's own step.
 */
const lastEntry = (type: string) =>
  expect.poll(async () => (await app.consoleEntries()).findLast((entry) => entry.type === type)?.text)
const editorIsIn = (row: number, column: number) => grid.cell(row, column).locator('input:focus').waitFor()

/**
 * The callback fills in the formula and may also do nothing, which asks for an empty column. The
 * last Enter goes to whatever has the focus and submits; whether the dialog closed is left to the
 * caller, as a refused name keeps it open.
 */
async function addColumn(name: string, type: (formula: Locator) => Promise<void>) {
  await grid.button('Add column').click()
  await app.page.getByLabel('Column name').fill(name)
  await type(app.page.getByLabel(/^Formula/))
  await app.page.keyboard.press('Enter')
}

test('a value typed far down reaches R, and the editor moves on', async () => {
  expect(await grid.title()).toBe('long — data.frame — 1500 x 6')
  // At 28 pixels a row this is 1398 rows or 39144 pixels down, which brings row 1401 into sight.
  await grid.scroller.evaluate((element) => element.scrollTo(0, 1398 * 28))
  await grid.edit(1401, 2, '42.5')
  await lastEntry('input').toContain('long[1401, "x"] <- 42.5')
  await editorIsIn(1402, 2)
  await inR('long$x[1400:1402]').toBe('350 42.5 350.5')

  await grid.field.fill('nonsense')
  await grid.field.press('Tab')
  await lastEntry('error').toContain("object 'nonsense' not found")
  // The refused text gives way to R's own value, 1402 / 4 = 350.5, yet Tab has still moved the
  // editor on.
  await expect.poll(() => grid.cell(1402, 2).innerText()).toBe('350.5')
  await editorIsIn(1402, 3)

  await grid.field.fill('never written')
  await grid.field.press('Escape')
  await grid.edit(1402, 4, '2021-02-03')
  await inR('format(long$d[1402]), unique(long$s)').toBe('2021-02-03 a')
})

test('typing survives being scrolled out of sight', async () => {
  await grid.open(1405, 3)
  await app.page.keyboard.type('half')
  await grid.scrollTo(0)
  await grid.row(1).waitFor()
  // The edited row is out of sight, but its editor must still take the keys. Row 1 leaves the page
  // once typing has brought the view back down; the click on another cell then ends the edit and
  // writes it.
  await app.page.keyboard.type(' way')
  await grid.row(1).waitFor({ state: 'detached' })
  await grid.scrollTo(1)
  await grid.cell(1500, 1).click()
  await inR('long$s[1405]').toBe('half way')
})

test('every row of a table taller than any element can be reached', async () => {
  await showInViewer(app, 'huge')
  await grid.scrollTo(1)
  await expect.poll(() => grid.cell(3_000_000, 1).innerText()).toBe('3000000')
  const top = Number((await grid.column(0))[0])
  await grid.scroller.hover()
  // At 28 pixels each, 3 million rows would take 84 million pixels, more than browsers give one
  // element. The wheel must still move by true row heights, so 56 pixels are two rows.
  await app.page.mouse.wheel(0, -56)
  await expect.poll(async () => Number((await grid.column(1))[0])).toBe(top - 2)
})

test.each(['df', 'tb', 'dt'])('the columns of %s are converted, dragged, renamed and added', async (name) => {
  await showInViewer(app, name)
  // Converting goes by the labels of the factor; its codes would have given 1 2.
  await grid.changeType(1, 'numeric')
  await inR(`${name}$f`).toBe('10 20')
  await grid.settled()

  // No Refresh follows, so `late` among the headers below shows that the drag read the table anew
  // from R.
  await app.run(`${name}$late <- c(TRUE, FALSE)`)
  await grid.dragColumn(3, 1)
  await expect.poll(() => grid.headers()).toEqual(['s character', 'f numeric', 'price numeric', 'late logical'])

  await grid.rename(1, 'a"b\\c')
  await inR(`names(${name})`).toBe('a"b\\c f price late')

  await addColumn('total', async (formula) => {
    // The first Enter accepts the completion of `pr` to `price` instead of submitting. The formula
    // becomes f * price + 1, so 10 * 1.5 + 1 = 16 and 20 * 2 + 1 = 41.
    await formula.pressSequentially('f * pr')
    await formula.press('Enter')
    await formula.pressSequentially(' + 1')
  })
  await expect.poll(() => grid.column(5)).toEqual(['16', '41'])
  expect((await grid.headers()).at(-1)).toBe('total numeric')

  await grid.choose(grid.header(2), 'Delete Column')
  await inR(`names(${name})[-1], ${name}$total`).toBe('price late total 16 41')
})

test('a column is resized by its grip, but not below 50 pixels', async () => {
  const width = async () => (await grid.cell(1, 2).boundingBox())?.width ?? 0
  const dragGrip = async (by: number) => {
    await grid.header(2).locator('[data-grip]').hover()
    const { x = 0, y = 0 } = (await grid.header(2).locator('[data-grip]').boundingBox()) ?? {}
    await app.page.mouse.down()
    await app.page.mouse.move(x + 3 + by, y, { steps: 2 })
    await app.page.mouse.up()
  }
  await showInViewer(app, 'df')
  const before = await width()
  await dragGrip(400)
  // A precision of -1 allows a difference of less than 5 pixels. The next drag ends at before +
  // 400 - 500, which is under the limit only if the column began narrower than 150.
  await expect.poll(width).toBeCloseTo(before + 400, -1)
  await dragGrip(-500)
  await expect.poll(width).toBe(50)
})

test('only a double click opens and closes the list of types', async () => {
  const type = grid.header(2).getByTitle('Double-click to change type')
  await type.dblclick()
  await app.page.getByRole('menu').waitFor()
  await type.dblclick()
  await app.page.getByRole('menu').waitFor({ state: 'detached' })
  await type.click()
  expect(await type.getAttribute('aria-expanded')).toBe('false')
})

test('the dialog keeps a column from being wiped, and a failed formula leaves none behind', async () => {
  await showInViewer(app, 'df')
  await addColumn('price', async () => {})
  expect(await app.page.getByRole('dialog').getByRole('alert').innerText()).toContain('"price" already exists')
  await app.page.keyboard.press('Escape')

  await addColumn('broken', (formula) => formula.fill('nowhere + 1'))
  await lastEntry('error').toContain("'nowhere' not found")
  // The four are what the conversion test left: the renamed first column, `price`, `late` and
  // `total`.
  await expect.poll(() => grid.headers()).toHaveLength(4)
})

test('rows are added from the end, with one question, and cells show what R stored', async () => {
  await showInViewer(app, 'counts')
  // `n` is an integer column of a data.table, which keeps its type on assignment: 5.5 is stored as
  // 5, and the grid has to show that instead of the text typed.
  await grid.edit(2, 1, '5.5')
  await app.page.getByRole('dialog', { name: 'Add New Row?' }).getByRole('button', { name: 'Yes' }).click()
  await editorIsIn(3, 1)
  // The question was answered once, so this Enter adds row 4 without asking. Escape leaves that
  // row as NA.
  await app.page.keyboard.type('7\n')
  await editorIsIn(4, 1)
  await app.page.keyboard.press('Escape')
  await expect.poll(() => grid.column(1)).toEqual(['1', '5', '7', 'NA'])
  await inR('counts$n').toBe('1 5 7 NA')
})

test('the selection follows its rows through a drag and a deletion', async () => {
  const selected = () => grid.viewer.locator('tr[aria-selected="true"] td').allTextContents()
  await showInViewer(app, 'few')
  await grid.button('Select rows').click()
  await grid.rowNumber(2).click()
  await grid.rowNumber(3).click({ modifiers: ['Shift'] })
  await grid.rowNumber(6).click({ modifiers: ['Control'] })

  // Selected are b, c and f. The drag makes the order f a b c d e, and deleting the unselected `a`
  // must leave b and c selected although both move up by one.
  await grid.dragRow(6, 1)
  await expect.poll(() => grid.column(1)).toEqual(['f', 'a', 'b', 'c', 'd', 'e'])
  await grid.choose(grid.rowNumber(2), 'Delete Row')
  await expect.poll(() => grid.column(1)).toEqual(['f', 'b', 'c', 'd', 'e'])
  expect(await selected()).toEqual(['f', 'b', 'c'])

  // This takes b out, leaving f and c in rows 1 and 3. The filtered grid keeps the row numbers of
  // the full table, so the menu on row 3 still means c.
  await grid.rowNumber(2).click({ modifiers: ['Control'] })
  await grid.button('Show only selected').click()
  expect(await grid.column(0)).toEqual(['1', '3'])
  await grid.choose(grid.rowNumber(3), 'Delete Rows (2)')
  await expect.poll(() => grid.column(1)).toEqual(['b', 'd', 'e'])
  expect(await selected()).toEqual([])
  await inR('few$s').toBe('b d e')
})

test('nothing is written to a row that the console has moved since it was shown', async () => {
  await showInViewer(app, 'sorted')
  await grid.button('Select rows').click()
  await grid.rowNumber(1).click()
  await grid.button('Row selection active — click to deactivate').click()
  // Row 1 was c when it was picked and is a now. Deleting by position would remove the wrong row,
  // so the request must be refused, the table loaded anew and the selection dropped.
  await app.run('sorted <- sorted[order(sorted$s), ]; sorted$n <- 1:3')
  await grid.choose(grid.rowNumber(1), 'Delete Rows (1)')
  await lastEntry('error').toContain('sorted has changed in R')
  await grid.button('Clear selection').waitFor({ state: 'detached' })
  await expect.poll(() => grid.column(1)).toEqual(['a', 'b', 'c'])

  // Both values are typed while R is still busy with the code that will move their rows.
  const running = app.run('while (!file.exists("go")) Sys.sleep(0.02); sorted <- sorted[c(2, 1, 3), ]')
  await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
  await grid.edit(1, 2, '10')
  await app.page.keyboard.type('20\n')
  // Ends the loop in R, which looks in the app's directory. The file stays there, so another wait
  // needs a file name of its own; a loop on a name already used would end at once.
  writeFileSync(join(app.dir, 'go'), '')
  await running
  await expect.poll(() => grid.column(1)).toEqual(['b', 'a', 'c'])
  expect(await grid.field.count()).toBe(0)

  await grid.edit(1, 1, 'z', 'Tab')
  await app.page.keyboard.type('30\n')
  // The 1 and 3 left in `n` show that neither 10 nor 20 was written to a moved row.
  await inR('sorted$s, sorted$n, class(sorted$n)').toBe('z a c 30 1 3 integer')

  // The press that opens the menu ends the typing. That is refused, and the menu would delete another row.
  await app.run('sorted <- sorted[3:1, ]')
  await grid.open(1, 1)
  await app.page.keyboard.type('typed')
  await grid.rowNumber(1).click({ button: 'right' })
  await expect.poll(() => grid.column(1)).toEqual(['c', 'a', 'z'])
  expect(await app.page.getByRole('menu').count()).toBe(0)
})

test('typing ends when a reload brings another row to its place', async () => {
  await showInViewer(app, 'sorted')
  const running = app.run('while (!file.exists("on")) Sys.sleep(0.02); sorted <- sorted[3:1, ]; View(sorted)')
  await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
  const seen = await grid.column(1)
  await grid.open(1, 2)
  await app.page.keyboard.type('99')
  writeFileSync(join(app.dir, 'on'), '')
  await running
  await expect.poll(() => grid.column(1)).toEqual(seen.toReversed())
  expect(await grid.field.count()).toBe(0)
})

test('numbers typed down a column of TRUE and FALSE all arrive', async () => {
  await showInViewer(app, 'marks')
  await grid.edit(1, 2, '0')
  await app.page.keyboard.type('5\n')
  // Writing 0 makes the logical column numeric, and the TRUE in row 4 then reads 1. Waiting for
  // that lets a reload arrive after the editor has moved on; the 7 must reach row 3 all the same.
  await expect.poll(() => grid.cell(4, 2).innerText()).toBe('1')
  await app.page.keyboard.type('7\n')
  await inR('marks$ok').toBe('0 5 7 1')
})

test('a selection ends when a reload finds other rows at its places', async () => {
  await showInViewer(app, 'shuffled')
  const select = () => grid.rowNumber(1).click({ modifiers: ['ControlOrMeta'] })
  const cleared = () => grid.button('Clear selection').waitFor({ state: 'detached' })
  await grid.button('Select rows').click()
  await select()
  await grid.button('Refresh').click()
  // A further column leaves the rows where they were, so the selection outlasts this reload. The
  // reordering below puts a over c in the selected place and ends it.
  await app.run('shuffled$more <- 1')
  await grid.button('Refresh').click()
  await grid.header(3).waitFor()
  await grid.button('Clear selection').waitFor()

  await app.run('shuffled <- shuffled[c(2, 1, 3), ]')
  await grid.button('Refresh').click()
  await cleared()
  await expect.poll(() => grid.column(1)).toEqual(['a', 'c', 'b'])

  await select()
  await showInViewer(app, 'few')
  await showInViewer(app, 'shuffled')
  await grid.button('Clear selection').waitFor()
  await showInViewer(app, 'few')
  await app.run('shuffled <- shuffled[c(2, 1, 3), ]')
  await showInViewer(app, 'shuffled')
  await cleared()

  await grid.button('Select rows').click()
  await select()
  await grid.rename(2, 'm')
  await inR('names(shuffled)').toBe('s m more')
  await grid.button('Clear selection').waitFor()
  await app.run('shuffled <- shuffled[c(2, 1, 3), ]')
  // A rename addresses a column, so it goes through although the rows have moved. The selection
  // ends because other rows are then found at its places.
  await grid.rename(2, 'n')
  await cleared()
  await inR('names(shuffled)').toBe('s n more')

  await select()
  await app.run('shuffled <- shuffled[3:1, ]; View(shuffled)')
  await cleared()
})

test('a time that reads otherwise beside its neighbours is no change', async () => {
  await showInViewer(app, 'stamps')
  // The times are 1 and 2.25 seconds, and how the first is written can depend on the decimals its
  // neighbour needs. If that counted as a changed row, this edit would be refused.
  await grid.edit(1, 2, '5')
  await inR('stamps$n').toBe('5 0')
})

test('a column made in the console is not wiped by an empty one of its name', async () => {
  await showInViewer(app, 'sorted')
  // The grid was loaded before this column existed, so unlike with `price` above the shown headers
  // cannot warn of it. What R holds at the moment of writing has to decide.
  await app.run('sorted$late <- 7')
  await addColumn('late', async () => {})
  await expect.poll(() => grid.column(3)).toEqual(['7', '7', '7'])
})

test('what is being typed goes with its row when that is dragged', async () => {
  await showInViewer(app, 'sorted')
  await grid.open(3, 1)
  await app.page.keyboard.type('typed')
  await grid.dragRow(3, 1)
  await inR('sorted$s[1]').toBe('typed')
})

test('of many columns those in sight are drawn, and the editor reaches the others', async () => {
  await showInViewer(app, 'wide')
  expect(await grid.header(300).count()).toBe(0)
  // Shift+Tab in the first column wraps to the end of the row above, here column 300, which was
  // not in the page until then.
  await grid.edit(2, 1, '1', 'Shift+Tab')
  await editorIsIn(1, 300)
  await app.page.keyboard.type('2\n')
  await grid.header(298).waitFor()
  await grid.dragColumn(300, 298)
  await inR('wide$V1[2], wide[1, 298], names(wide)[298]').toBe('1 2 V300')
})

test('an edit keeps the line breaks of a text, and passing through a cell writes nothing', async () => {
  await showInViewer(app, 'notes')
  await grid.open(2, 1)
  // Row 2 holds the text NA. If passing through wrote it back, it could turn into a missing value.
  await app.page.keyboard.press('ArrowUp')
  await app.page.keyboard.press('Control+End')
  // HTML text fields normalise or drop carriage returns, so the `\r\n` has to be restored when the
  // edited text is written.
  await app.page.keyboard.type('!\n')
  await inR('identical(notes$text, c("one\\r\\ntwo!", "NA"))').toBe('TRUE')
})

test.each([
  ['lst', 'lst$df$a'],
  ['unnamed', 'unnamed[[2]]$a'],
  ['my data', 'e$`my data`$a'],
])('a cell of %s is written where the table lives', async (name, column) => {
  await showInViewer(app, name)
  await grid.edit(1, 1, '9')
  await inR(column).toBe('9 2')
  // The global `my data` and `df` are namesakes of two of these tables and must not have received
  // the edit.
  await inR('`my data`$a, names(df)[2]').toBe('1 2 price')
})

test('a logical matrix stays logical', async () => {
  await showInViewer(app, 'm')
  expect(await grid.title()).toBe('m — matrix [logical] — 2 x 2')
  await grid.edit(1, 2, 'TRUE', 'Tab')
  await editorIsIn(2, 1)
  // Text would turn the whole matrix into character, so it is refused. R lists a matrix by
  // columns, which puts the accepted TRUE of row 1, column 2 third.
  await app.page.keyboard.type('yes\n')
  await lastEntry('error').toContain('into a matrix of type logical')
  await inR('typeof(m), m').toBe('logical FALSE FALSE TRUE FALSE')
  await expect.poll(() => grid.column(1)).toEqual(['FALSE', 'FALSE'])
})

test('a factor is edited with Tab moving down, and converted into a table', async () => {
  await showInViewer(app, 'v')
  await grid.edit(1, 1, 'hi', 'Tab')
  await editorIsIn(2, 1)
  // `mid` is no level yet, and plain assignment in R would store NA with a warning, so the level
  // has to be added as well.
  await app.page.keyboard.type('mid\n')
  await inR('class(v), as.character(v)').toBe('factor hi mid lo')

  await grid.button('Add column').click()
  await app.page.getByRole('button', { name: 'Convert', exact: true }).click()
  await app.page.getByRole('tab', { name: 'v [data.frame]' }).waitFor()
  await expect.poll(() => grid.headers()).toEqual(['value factor'])
})

test('the editor passes over geometries, and a layer without them is a data frame', async () => {
  await showInViewer(app, 'pts')
  await grid.edit(1, 3, '0', 'Tab')
  // Column 1 is the geometry, so Tab from the end of row 1 skips it and lands in column 2.
  await editorIsIn(2, 2)
  await grid.choose(grid.header(1), 'Delete Column')
  await expect.poll(() => grid.title()).toBe('pts — data.frame — 2 x 2')
  expect(await grid.button('Add Feature').count()).toBe(0)
})

test('a vanished object says so, and Retry finds it again', async () => {
  await showInViewer(app, 'few')
  await app.r('rm(few)')
  await grid.button('Refresh').click()
  await expect.poll(() => grid.viewer.innerText()).toMatch(/Failed to load data\s+.*few.*not found/)
  await app.r('few <- data.frame(back = 1)')
  await grid.button('Retry').click()
  await expect.poll(() => grid.headers()).toEqual(['back numeric'])
})

test("a package's own table is not changed, drawn in or lengthened, but its copy is", async () => {
  const sites = 'sites = sf::st_sf(n = 1:2, geom = sf::st_sfc(sf::st_point(1:2), sf::st_point(3:4), crs = 4326))'
  await app.run(`attach(list(${sites}), name = "package:places"); View(sites)`)
  // Counts refusals by the advice they carry. The copy itself is made after the counting, since
  // running that line puts the same text into the console.
  const refusals = async () => (await app.consoleEntries()).filter(({ text }) => text.includes('mine <- sites')).length
  await grid.edit(1, 1, '60')
  await expect.poll(refusals).toBe(1)
  await grid.button('Add Feature').click()
  await expect.poll(refusals).toBe(2)
  await grid.cell(1, 2).hover()
  await grid.button('Redraw geometry for this row').first().click()
  await expect.poll(refusals).toBe(3)
  await app.run('mine <- sites; View(mine)')
  await grid.edit(1, 1, '60')
  await inR('mine$n, sites$n').toBe('60 2 1 2')
})

test.each([
  ['nameless', '<NA>'],
  ['latin', 'H<f6>1'],
])('columns of %s, whose names are no text, are shown and changed by position', async (name, shown) => {
  await showInViewer(app, name)
  const headers = () => expect.poll(() => grid.headers())
  await headers().toContain(`${shown} integer`)
  // Names cannot identify these columns, so every step goes by position. The values trace it: 1 2
  // 3 4 5 6 without column 4, then 5 6 1 2 3 4 after the drag, and the edit turns the 3 into 9.
  await grid.choose(grid.header(4), 'Delete Column')
  await headers().toHaveLength(3)
  await grid.settled()
  await grid.dragColumn(3, 1)
  await inR(`unlist(${name}, use.names = FALSE)`).toBe('5 6 1 2 3 4')
  await grid.settled()
  await grid.rename(1, 'z')
  await headers().toEqual(['z integer', 'a integer', `${shown} integer`])
  await grid.edit(1, 3, '9')
  await inR(`unlist(${name}, use.names = FALSE)`).toBe('5 6 1 2 9 4')
})

test('a name being typed stays with its column when a moved column arrives from R', async () => {
  await app.r('moved <- data.frame(a = 1, b = 2, c = 3)')
  await openInViewer(app, 'moved')
  await grid.settled()
  let reads = 0
  let answer = () => {}
  const held = new Promise<void>((resolve) => {
    answer = resolve
  })
  // The first one asks whether the table is still as shown.
  await app.page.route('**/object/dataframe', async (route) => {
    // Passes the first read and holds later ones until `answer` is called, which leaves time to
    // open the name field before the moved table arrives.
    if (reads++ > 0) await held
    await route.fallback()
  })
  await grid.dragColumn(3, 1)
  await grid.header(1).getByRole('button').first().dblclick()
  await expect.poll(() => reads).toBeGreaterThan(1)
  answer()
  await grid.settled()
  await grid.viewer.getByLabel('Column name').fill('z')
  await app.page.keyboard.press('Enter')
  // In R the order is c, a, b after the drag, so z has to replace c.
  await expect.poll(() => grid.headers()).toEqual(['z numeric', 'a numeric', 'b numeric'])
  await app.page.unrouteAll()
})

test('the toolbar saves a script, and offers that for no grid', async () => {
  const save = app.page.getByRole('button', { name: /^Save( As| \(Ctrl\+S\))$/ })
  const areDisabled = () => save.evaluateAll((buttons) => buttons.map((button) => button.matches(':disabled')))
  expect(await areDisabled()).toEqual([true, true])
  await newScript(app)
  expect(await areDisabled()).toEqual([false, false])
})
