/*
 * Drives the Packages panel of a launched app against a small CRAN-like repository built in a
 * temporary folder. The tests share one app, one panel driver and one library folder, and they
 * build on each other. The install has to come first, since the tests for attaching, updating and
 * removing work on the row it leaves. The update test also publishes the code whose refusal to
 * attach the test after it provokes.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { type App, launchApp } from './support/app'
import { entriesOf, PanelDriver } from './support/panels'
import { writeFiles } from './support/scratch'

/**
 * Made while the module loads, since the app gets this folder's URL in its environment at launch.
 */
const repository = mkdtempSync(join(tmpdir(), 'tervik-test-'))
let app: App
let packages: PanelDriver
let library: string

/**
 * Writes the sources of tinypkg, has R pack them into src/contrib and then rebuilds the
 * repository's index. A second call with a higher version leaves the older archive beside the new
 * one. It needs a launched app, since R does the packing.
 */
async function publish(version: string, code = 'hello <- function() "hi"') {
  const contrib = join(repository, 'src', 'contrib')
  mkdirSync(contrib, { recursive: true })
  const fields = `Package: tinypkg\nVersion: ${version}\nTitle: Tiny\nDescription: Tiny.\nLicense: MIT\nAuthor: A\n`
  writeFiles(join(app.dir, 'tinypkg'), {
    DESCRIPTION: `${fields}Maintainer: A <a@example.org>\n`,
    NAMESPACE: 'export(hello)\n',
    'R/hello.R': `${code}\n`,
  })
  // The name "tinypkg" is relative, so R's working folder has to be app.dir here. The index is
  // written after the archive, since it is made from the archives that lie in the folder.
  await app.r(`utils::tar(${rStr(join(contrib, `tinypkg_${version}.tar.gz`))}, "tinypkg", compression = "gzip")
    tools::write_PACKAGES(${rStr(contrib)})`)
}

beforeAll(async () => {
  app = await launchApp({ env: { TERVIK_CRAN: pathToFileURL(repository).href } })
  packages = new PanelDriver(app, 'Packages')
  library = join(app.dir, 'my library')
  // Publishing runs R code before the panel is shown, which is the situation that the first test
  // is about.
  await publish('1.0')
  await packages.show()
  // The search stays in force for the tests below, so the outlines they compare need not list R's
  // other packages.
  await packages.search('tinyp')
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(async () => {
  // If the launch failed, app is unset, and the repository folder still has to be removed.
  await app?.close()
  rmSync(repository, { recursive: true })
})

const dialog = () => app.page.getByRole('dialog')
const press = (name: string) => dialog().getByRole('button', { name, exact: true }).click()
/**
 * Returns a poll to which the caller adds the matcher. The entries are read anew at each try, so
 * text that arrives late is still found.
 */
const told = (type: 'output' | 'error') => expect.poll(async () => (await entriesOf(app, type)).join('\n'))
/**
 * Asks R's own search path, so that a box which merely looks ticked does not pass for an attached
 * package.
 */
const isAttached = () => expect.poll(() => app.r('cat("package:tinypkg" %in% search(), "\\n")'))
const box = () => packages.row('tinypkg').getByRole('checkbox')

test('the repository is known although R has run code before the panel was opened', async () => {
  await packages.button('Update packages').click()
  expect(await dialog().getByLabel('Repository').inputValue()).toBe(pathToFileURL(repository).href)
  await press('Cancel')
})

test('a package is installed into an added library and appears by itself', async () => {
  await packages.button('Add library path').click()
  // The first press comes with an empty field, which has to give an alert and leave the dialog
  // open for the path.
  await press('Add Library')
  expect(await dialog().getByRole('alert').innerText()).toBe('Enter a folder path.')
  await dialog().getByRole('textbox').fill(library)
  await press('Add Library')
  await dialog().waitFor({ state: 'detached' })
  // The new path has to reach the R profile as well, beyond the running session.
  expect(readFileSync(join(app.dir, '.Rprofile'), 'utf8')).toContain(library)

  await packages.button('Install package').click()
  const names = dialog().getByRole('combobox', { name: 'Package(s)' })
  await names.waitFor()
  // The field has the focus, and takes names before CRAN's list is there.
  await app.page.keyboard.type('TINY')
  // Typed in capitals and found in small letters, so the match must ignore case.
  await dialog().getByRole('option', { name: 'tinypkg' }).waitFor()
  // Escape takes the suggestions away, not the dialog.
  await names.press('Escape')
  // One more letter, which makes the text "TINYp", brings the suggestions back, so that the arrow
  // and Enter can take one.
  await names.pressSequentially('p')
  await names.press('ArrowDown')
  await names.press('Enter')
  await dialog().getByRole('combobox', { name: 'Library' }).selectOption(library)
  await press('Install')
  await told('output').toContain('DONE (tinypkg)')
  // The outline puts a package, indented by a space, below its library. Nothing here refreshes the
  // panel, so the poll passes when the list follows the install by itself.
  await expect.poll(() => packages.outline()).toEqual([library, ' tinypkg'])
})

test('its box attaches it, also while R computes, and detaches it', async () => {
  // Another package makes R send the list anew before it comes to this one.
  const busy = app.run('library(splines); while (!file.exists("go")) {}')
  // Without this wait the click could come before R is in its loop, and the case of a busy R would
  // go untested.
  await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
  await box().click()
  // The loop in R looks for this file, so writing it lets R finish and get to the attaching.
  writeFiles(app.dir, { go: '' })
  await busy
  await expect.poll(() => box().isChecked()).toBe(true)
  await isAttached().toBe('TRUE')
  await packages.row('tinypkg').press('Space')
  await isAttached().toBe('FALSE')
  await expect.poll(() => box().isChecked()).toBe(false)
})

test('an update asks when there is nothing new, and passes over a library that it cannot write to', async () => {
  await packages.choose('tinypkg', 'Update package')
  expect(await dialog().innerText()).toContain('tinypkg 1.0 is already the latest CRAN version. Update anyway?')
  await press('Cancel')

  // Version 1.1 attaches normally until a variable named refuse exists. The next test creates it,
  // so this update itself is not disturbed.
  await publish('1.1', 'hello <- 1; .onAttach <- function(...) if (exists("refuse")) stop("not today")')
  // No permission keeps an administrator out, but nobody can write to a folder that is gone.
  const gone = join(app.dir, 'gone')
  // The folder has to exist while it is put among the library paths and ticked in the dialog. It
  // is deleted just before Update is pressed.
  await app.run(`dir.create("gone"); .libPaths(c(${rStr(gone)}, .libPaths()))`)
  await packages.button('Update packages').click()
  await dialog().getByText('By library').click()
  for (const name of [gone, library]) await dialog().getByRole('checkbox', { name }).check()
  rmSync(gone, { recursive: true })
  await press('Update')
  await told('output').toContain(`Not updated, since it is not writable: ${gone}`)
  // The library that can be written to is still updated, although the other one was passed over.
  await expect.poll(() => packages.row('tinypkg').innerText()).toContain('1.1')
})

test('a package that will not attach says why, and can be removed', async () => {
  await app.r('refuse <- TRUE')
  await box().click()
  await told('error').toContain('not today')
  // The click asked for a tick, but the box has to follow what R really did.
  await expect.poll(() => box().isChecked()).toBe(false)
  await packages.choose('tinypkg', 'Remove package')
  await expect.poll(() => packages.outline()).toEqual([])
})

test('a remote package that cannot be installed ends in an error', async () => {
  // Earlier tests have left errors in the console. With 2 of them there, index 2 is the first new
  // one.
  const before = (await entriesOf(app, 'error')).length
  await packages.button('Install package').click()
  await dialog().getByText('Remote', { exact: true }).click()
  // The spaces around the name must not get into the generated code, which is compared below.
  await dialog().getByRole('textbox').fill(' nobody/no-such-package ')
  const code = `remotes::install_github("nobody/no-such-package", lib = ${rStr(library)})`
  expect(await dialog().getByRole('code').innerText()).toBe(code)
  await press('Install')
  // Either outcome passes: the remotes package is not installed, or it is and GitHub does not give
  // the repository.
  await expect.poll(async () => (await entriesOf(app, 'error'))[before]).toMatch(/remotes|GitHub/)
})
