/*
 * Follows projects through saving, loading, failures, crashes and closing, in one app whose state
 * passes from test to test. The first test saves the bundle Städte, later ones reopen it and
 * compare its R objects, and the database test makes the bundle linked, whose copy the tests after
 * it go on with. Scripts typed outside a project form a scratch session that has to stay apart
 * from those of a project. Most steps go through inMenu, which chooses a menu entry, answers the
 * questions and waits until the project is idle. Running a test alone would lack the state left by
 * those before it.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import {
  chooseInProjectMenu,
  consoleText,
  projectButton,
  seedUserFile,
  storedObjectTab,
  tabTitles,
  untilProjectIdle,
  userFile,
} from './support/core'
import { editorText, newScript } from './support/editor'
import { PanelDriver } from './support/panels'

let app: App
beforeAll(async () => {
  app = await launchApp()
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

const bundle = (name: string) => join(app.dir, `${name}.tervikproj`)
const answer = (name: string) => app.page.getByRole('dialog').getByRole('button', { name, exact: true }).click()
/**
 * Looks once and does not wait, so call it when the window has settled, for example after inMenu.
 */
const isMarkedUnsaved = () => app.page.getByTitle('Unsaved changes').isVisible()

/** Runs an entry of the project menu to its end; `meanwhile` answers what it asks. */
async function inMenu(entry: string | RegExp, meanwhile?: () => Promise<unknown>) {
  await chooseInProjectMenu(app, entry)
  // The answer has to come before the wait for idle, since an entry that is still asking cannot
  // come to its end.
  await meanwhile?.()
  await untilProjectIdle(app)
}

/** The names of the R objects in a bundle. */
const objectsIn = (name: string) =>
  app.r(
    `local(cat(sort(setdiff(load(unzip("${bundle(name)}", "environment.RData", exdir = tempfile())), ".tervik_save_meta"))))`,
  )

/** Lets the next requests to a route fail as a full disk would make them. */
async function whileFailing(route: string, work: () => Promise<void>) {
  // Without this header, a page of another origin could not read the answer and would see a
  // network failure instead of "disk full".
  const headers = { 'Access-Control-Allow-Origin': '*' }
  await app.page.route(`**${route}`, (request) =>
    request.fulfill({ status: 500, headers, json: { success: false, error: 'disk full' } }),
  )
  // The route is released even if the work throws, so that the failure does not spread to later
  // tests.
  await work().finally(() => app.page.unroute(`**${route}`))
}

test('a project brings back its objects, plot, viewer and scripts; New brings back the scratch scripts', async () => {
  await app.r('towns <- data.frame(name = c("Zürich", "Tromsø"))')
  // The object tab is put into the stored file, and the reload makes the app pick it up as if it
  // had been open before.
  seedUserFile(app, 'object-tabs.json', { tabs: [storedObjectTab('data-viewer', 'towns')] })
  await app.reload()
  await app.run('plot(1:3)')
  await newScript(app)
  await app.page.keyboard.insertText('# scratch')
  await inMenu('Save As…', () => app.chooseFile(bundle('Städte')))
  expect(await consoleText(app)).toContain(`Project saved: ${bundle('Städte')}`)
  expect(await projectButton(app).textContent()).toBe('Städte')

  // Typed after the save, this text belongs to the project. It must be missing from the scratch
  // script after New and be back once Städte is opened again.
  await app.page.locator('.view-line').click()
  await app.page.keyboard.insertText(' and project')
  // No answer is given here: text typed into a script after the save must not raise a question.
  await inMenu('New')
  expect(await tabTitles(app)).toEqual(['Untitled-1', 'Untitled-2*'])
  await expect.poll(() => editorText(app)).toBe('# scratch')
  expect(await consoleText(app)).toBe('')
  expect(await app.r('exists("towns")')).toBe('[1] FALSE')
  expect(await app.page.getByAltText('R plot').count()).toBe(0)

  await inMenu(/^Städte/)
  expect(await tabTitles(app)).toEqual(['Untitled-1', 'Untitled-2*', 'towns'])
  await expect.poll(() => editorText(app)).toBe('# scratch and project')
  // The project brings its own console lines back, and the message about the load comes after
  // them.
  expect(await consoleText(app)).toMatch(/> plot\(1:3\)\nProject loaded: Städte$/)
  await app.page.getByAltText('R plot').waitFor()
  expect(await isMarkedUnsaved()).toBe(false)
  const towns = await app.request('/object/dataframe', { name: 'towns', envName: '.GlobalEnv', accessPath: 'towns' })
  // The letters ü and ø have to survive the way through the bundle and back.
  expect(towns.rows).toEqual([['Zürich'], ['Tromsø']])
})

test('Environment shows what a project holds, whatever a data file has brought under the same names', async () => {
  const environment = new PanelDriver(app, 'Environment')
  await environment.show()
  await environment.row('towns').waitFor()
  // The file holds an object of the same name as the project's, so the panel could confuse a
  // loaded object with one of the project.
  await app.r('save(towns, file = "towns.RData")')
  const loadFile = async () => {
    await environment.button('Load').click()
    await app.page.getByRole('menuitem', { name: '.GlobalEnv' }).click()
    await app.chooseFile(join(app.dir, 'towns.RData'))
    await environment.row('1 loaded, hidden by the filter.').waitFor()
  }
  await loadFile()
  // Loading the file has changed the session, so the menu asks. The project's own towns must then
  // be listed, although the one from the file was hidden.
  await inMenu(/^Städte/, () => answer("Don't Save"))
  await environment.row('towns').waitFor()

  // The load is an unsaved change before R has listed its objects anew.
  let letThrough = () => {}
  // The executor runs at once, so letThrough is the real resolve function before anything calls
  // it.
  const isMarked = new Promise<void>((resolve) => {
    letThrough = resolve
  })
  // Holds back R's list of objects until letThrough is called. The mark for unsaved changes can
  // then be seen to come without that list.
  await app.page.route('**/env/list', (route) => isMarked.then(() => route.continue()))
  await loadFile()
  expect(await isMarkedUnsaved()).toBe(true)
  letThrough()
  // Waits for the handlers still at work, so that a request they have just let through is not cut
  // off.
  await app.page.unrouteAll({ behavior: 'wait' })
  await inMenu('New', () => answer("Don't Save"))
  await environment.row('Objects you create appear here.').waitFor()
  // This time the user makes towns, so it must be shown, although a file brought the same name
  // before.
  await app.run('towns <- 1')
  await environment.row('towns').waitFor()

  // The next tests expect Städte to be open.
  await inMenu(/^Städte/)
  await environment.show(false)
})

test('a recording does not take the lines of a reloaded project for new ones', async () => {
  await app.page.getByRole('button', { name: 'Record Console' }).click()
  await answer('Start Recording')
  // The reload puts old lines such as plot(1:3) back into the console. The recorded script must
  // gain just the line that is run after it.
  await inMenu(/^Städte/)
  await app.run('nrow(towns)')
  await app.page.getByRole('button', { name: 'Stop Recording' }).click()
  await expect.poll(() => editorText(app)).toBe('# scratch and project\nnrow(towns)')
})

test('a save waits for a busy R and holds what R made meanwhile', async () => {
  // R stays in the loop until the file go exists and assigns late after it. A save that did not
  // wait would miss that object.
  const running = app.run('while (!file.exists("go")) Sys.sleep(0.05); late <- 1')
  await app.page.locator('[aria-label="R Console"][aria-busy="true"]').waitFor()
  // The file is written after Save has been chosen, so the save is sure to begin while R is busy.
  await inMenu('Save', async () => writeFileSync(join(app.dir, 'go'), ''))
  await running
  expect(await objectsIn('Städte')).toBe('late towns')
  expect(await isMarkedUnsaved()).toBe(false)
})

test('a changed value is an unsaved change, although no name or shape changes', async () => {
  // late goes from 1 to 2 and remains one number under the same name. A comparison of names, types
  // and lengths would miss the change.
  await app.run('late[1] <- 2')
  expect(await isMarkedUnsaved()).toBe(true)
})

test('a bundle is not replaced when the R objects cannot be written', async () => {
  await app.run('unsaved <- 1')
  // With an empty console, the failure message can be checked to be the sole entry.
  await app.page.getByRole('button', { name: 'Clear console' }).click()
  const before = readFileSync(bundle('Städte'))
  // New asks, and Save is the answer. As the save fails, New must stop there, with the objects
  // still in R and the old bundle unchanged byte for byte.
  await whileFailing('/env/save', () => inMenu('New', () => answer('Save')))

  expect(await app.consoleEntries()).toEqual([{ type: 'error', text: expect.stringMatching(/not saved.*disk full/) }])
  expect(readFileSync(bundle('Städte')).equals(before)).toBe(true)
  expect(await app.r('exists("unsaved")')).toBe('[1] TRUE')
  expect(await isMarkedUnsaved()).toBe(true)
})

test('after a failed load, Save asks for a file', async () => {
  await whileFailing('/env/load', () => inMenu(/^Städte/, () => answer("Don't Save")))
  expect(await consoleText(app)).toMatch(/Failed to load environment: disk full\n.*\nProject loaded: Städte$/)
  // The console is stored a little later than it is shown, so the file is polled until it holds
  // the last message.
  await expect.poll(() => userFile(app, 'console.json').history.at(-1)?.text).toBe('Project loaded: Städte')
  const ids = userFile(app, 'console.json').history.map(({ id }: { id: string }) => id)
  // Restored lines and new ones share one history, and a repeated id would make the set smaller
  // than the list.
  expect(new Set(ids).size).toBe(ids.length)

  // R does not hold the project's objects now, so Save must not write over the bundle by itself.
  // The picker is answered with no file, and the bundle keeps late and towns.
  await inMenu('Save', () => app.chooseFile(null))
  expect(await objectsIn('Städte')).toBe('late towns')
})

test('a file that is no project changes nothing, and a bare manifest opens without a tab whose path is code', async () => {
  writeFileSync(bundle('broken'), 'no archive')
  // The question about unsaved changes comes first and the file picker second. Both loads below
  // meet the question, since the failed one leaves the change unsaved.
  const load = (name: string) => inMenu('Load…', () => answer("Don't Save").then(() => app.chooseFile(bundle(name))))
  await app.run('changed <- TRUE')
  await load('broken')
  expect((await app.consoleEntries()).at(-1)?.text).toMatch(/^Failed to open project: /)
  expect(await projectButton(app).textContent()).toBe('Städte•')

  mkdirSync(join(app.dir, 'drive'))
  const stored = storedObjectTab('data-viewer', 'cars')
  // The access path is R code that would create a file if it were run. Such a tab has to be
  // dropped when the project opens.
  const trap = { ...stored, envName: 'package:datasets', objectClass: 'tbl_dbi', accessPath: 'file.create("ran")' }
  const json = JSON.stringify({ version: 2, ui: { workspace: { objectTabs: [trap] } } })
  // This function runs in the page and cannot see the test's variables, so path and text are
  // handed over as an argument.
  await app.page.evaluate(({ path, json }) => desktopBridge.project.pack(path, json, null), {
    path: bundle('drive/bare'),
    json,
  })
  await load('drive/bare')
  expect(await tabTitles(app)).toEqual(['Untitled-1'])
  // The newest project stands first, and the broken file has not got into the list.
  expect(userFile(app, 'recent-projects.json').recents.map(({ name }: { name: string }) => name)).toEqual([
    'bare',
    'Städte',
  ])
})

test('scripts that cannot be kept hold the user back once', async () => {
  await newScript(app)
  // The open project bare lies in this folder, so its scripts have nowhere to be kept.
  rmSync(join(app.dir, 'drive'), { recursive: true })
  await inMenu(/^Städte/)
  expect(await consoleText(app)).toContain('The open scripts could not be kept')
  expect(await projectButton(app).textContent()).toBe('bare')
  // The first try stops with a warning. The second goes through, so an unreachable folder cannot
  // lock the user into a project.
  await inMenu(/^Städte/)
  expect(await projectButton(app).textContent()).toBe('Städte')
  expect(existsSync(bundle('drive/bare'))).toBe(false)
})

test('closing without a save keeps the typed code and leaves the objects as they were', async () => {
  await app.run('rm(towns)')
  await newScript(app)
  await app.page.keyboard.insertText('# last words')

  // The close takes over the menu's question, and the menu is free again.
  await chooseInProjectMenu(app, 'New')
  await app.page.getByRole('dialog').waitFor()
  await app.requestClose()
  await app.page.locator('[aria-label="Project Städte"]:enabled').waitFor()
  // The one question left now belongs to the close, so Cancel keeps the window open.
  await answer('Cancel')

  // A drawing failure: the theme cards need this function.
  await app.page.evaluate('encodeURIComponent = () => { throw new Error("broken") }; 0')
  await app.page.getByRole('button', { name: 'Settings', exact: true }).click()
  await app.page.getByText('Something went wrong rendering the UI.').waitFor()
  // The close has to work although the interface can no longer be drawn.
  await app.requestClose()
  // The window may vanish before the click reports back. The error is accepted just in that case,
  // when the page is closed.
  await answer("Don't Save").catch(() => expect(app.page.isClosed()).toBe(true))
  await app.shell.exited()

  await app.relaunch()
  await expect.poll(() => editorText(app)).toBe('# scratch')
  await inMenu(/^Städte/)
  await expect.poll(() => editorText(app)).toBe('# last words')
  // towns was removed without a save, so the bundle still brings both of its rows, while the typed
  // script is kept.
  expect(await app.r('nrow(towns)')).toBe('[1] 2')
})

test('after a crash of R, Save does not replace the bundle by an empty session', async () => {
  await app.killR()
  // R has come back empty after the crash. Save must ask for a file, here answered with none,
  // instead of writing this session into the bundle, and the same holds after a page reload.
  await inMenu('Save', () => app.chooseFile(null))
  await app.reload()
  await inMenu('Save', () => app.chooseFile(null))
  expect(await objectsIn('Städte')).toBe('late towns')
})

test('a variable bound to a database is bound again, after a save without the drive and in a copy of both', async () => {
  const data = join(app.dir, 'study', 'data')
  const filePath = join(data, 'store.Tvik')
  mkdirSync(data, { recursive: true })
  await app.r('cars2 <- head(cars, 3)')
  await app.request('/db/create', { filePath })
  const { handle } = await app.request('/db/open', { filePath })
  await app.request('/db/import-object', { handle, sourceVarName: 'cars2', targetName: 'cars' })
  // Binds the variable stored to the table cars in the database file, so that a project has a link
  // to keep and not just plain objects.
  await app.request('/db/connect-object', { handle, name: 'cars', varName: 'stored', mode: 'connect' })
  // The bundle is saved beside the data folder, so that the two can be copied together below.
  await inMenu('Save As…', () => app.chooseFile(bundle('study/linked')))
  await inMenu('New')
  // The folder is moved while no project is open, as if its drive had been taken away.
  renameSync(data, `${data}-away`)
  await inMenu(/^linked/)
  expect(await consoleText(app)).toContain(`Database file not found: ${filePath}`)
  // The variable could not be bound, yet this save must keep the link, since the copy made below
  // has to bring it back.
  await inMenu('Save')
  expect(await consoleText(app)).not.toContain('Warning')
  await inMenu('New')

  renameSync(`${data}-away`, data)
  cpSync(join(app.dir, 'study'), join(app.dir, 'copy'), { recursive: true })
  await inMenu('Load…', () => app.chooseFile(bundle('copy/linked')))
  expect(await app.r('nrow(dplyr::collect(stored))')).toBe('[1] 3')
  // The path must lead into copy, although the original in study exists again. A link that kept
  // the old absolute path would open the wrong file.
  expect(await app.request('/db/proxies')).toEqual({
    success: true,
    proxies: [{ filePath: join(app.dir, 'copy', 'data', 'store.Tvik'), varName: 'stored', name: 'cars' }],
  })
  // Saving and loading must leave none of their temporary files beside the folder of the R
  // session.
  expect(await app.r('list.files(dirname(tempdir()), "^tervik-(proj|env)")')).toBe('character(0)')
})

test('a reloaded page goes on in its project, with the typed code and the databases', async () => {
  await newScript(app)
  await app.page.keyboard.insertText('# just typed')
  await app.reload()
  expect(await projectButton(app).textContent()).toBe('linked•')
  await expect.poll(() => editorText(app)).toBe('# just typed')
  await inMenu('Save')
  expect(await consoleText(app)).toContain(`Project saved: ${bundle('copy/linked')}`)
  // Code typed in a project must not leak into the file of the scratch session, nor may the token
  // of the R server get into the project's file.
  expect(JSON.stringify(userFile(app, 'session.json'))).not.toContain('just typed')
  expect(JSON.stringify(userFile(app, 'open-project.json'))).not.toContain((await app.rServer()).token)

  await app.killR()
  // While R starts again, stored may not exist yet. The condition then gives NULL instead of an
  // error, and the poll goes on until the variable is bound.
  await expect.poll(() => app.r('if (exists("stored")) nrow(dplyr::collect(stored))')).toBe('[1] 3')
})

test('what was typed in a project outlives a killed application', async () => {
  await newScript(app)
  await app.page.keyboard.insertText('# before the power cut')
  // The text must be on disk before the application is killed, since a killed process has no
  // chance to store it.
  await expect.poll(() => JSON.stringify(userFile(app, 'open-project.json'))).toContain('power cut')
  await app.shell.kill()

  await app.relaunch()
  // After the kill the app starts outside a project. The typed code must still be there, in a tab
  // beside the scratch scripts.
  expect(await projectButton(app).textContent()).toBe('scratch')
  expect(await consoleText(app)).toContain('The project linked was not closed.')
  expect((await tabTitles(app)).filter((title) => title.startsWith('Untitled'))).toHaveLength(3)
  await expect.poll(() => editorText(app)).toBe('# before the power cut')
})

test('a window held back by an R that never ends closes at the second try, and keeps the typed code', async () => {
  await newScript(app)
  await app.page.keyboard.insertText('# typed')
  // R ends with the app, long before the sleep is over, so the promise may fail. Unless that is
  // caught, the test run would report an unhandled rejection.
  app.r('cat("busy\\n"); Sys.sleep(600)').catch(() => {})
  await app.page.getByText('busy', { exact: true }).waitFor()
  await chooseInProjectMenu(app, 'New')
  // New cannot finish while R sleeps, so the first close is refused with a message.
  await app.requestClose()
  await app.page.getByText('The window closes once the project is saved or loaded.').waitFor()
  await app.page.locator('.view-line').click()
  // Text typed after the refused close has to be kept too, which the last line checks.
  await app.page.keyboard.insertText(' meanwhile')
  await app.requestClose()
  // The second close asks, and Cancel must leave the window usable, so that a third can ask again.
  await answer('Cancel')
  await app.requestClose()
  await answer('Close now').catch(() => expect(app.page.isClosed()).toBe(true))
  await app.shell.exited()
  await app.relaunch()
  await expect.poll(() => editorText(app)).toBe('# typed meanwhile')
})
