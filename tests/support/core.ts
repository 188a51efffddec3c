/** The project menu, the settings and the files of the user-data folder, as a test reaches them. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { App } from './app'

export const projectButton = (app: App) => app.page.getByRole('button', { name: /^Project / })

export async function chooseInProjectMenu(app: App, entry: string | RegExp): Promise<void> {
  await projectButton(app).click()
  await app.page.getByRole('menuitem', { name: entry, exact: true }).click()
}

/** Waits for the end of what the project menu started. */
export const untilProjectIdle = (app: App) => projectButton(app).and(app.page.locator(':enabled')).waitFor()

/** Opens the settings and unfolds a section. What a click aims at would slide away while that is under way. */
export async function openSettings(app: App, title: string) {
  await app.page.getByRole('button', { name: 'Settings', exact: true }).click()
  const section = app.page.getByRole('dialog').getByRole('region', { name: title })
  await section.getByRole('button', { expanded: false }).click()
  await section.evaluate((node) => {
    const transitions = node.getAnimations({ subtree: true }).filter((one) => one instanceof CSSTransition)
    return Promise.allSettled(transitions.map(({ finished }) => finished)).then(() => {})
  })
  return section
}

export const consoleText = async (app: App) => (await app.consoleEntries()).map(({ text }) => text).join('\n')

export const tabTitles = (app: App) =>
  app.page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab').allTextContents()

/** The parsed content of a file of the user-data folder; undefined while there is none. */
export function userFile(app: App, name: string) {
  const path = join(app.userData, name)
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : undefined
}

/** Lays down a file for the next reload. The mark `seeded` is gone once the window has written it anew. */
export function seedUserFile(app: App, name: string, content: object): void {
  writeFileSync(join(app.userData, name), JSON.stringify({ ...content, seeded: true }))
}

export function storedObjectTab(type: 'data-viewer' | 'function-editor', name: string, content = '') {
  const object = { objectName: name, accessPath: name, envName: '.GlobalEnv', objectClass: 'data.frame' }
  return { id: name, type, fileName: name, filePath: null, content, savedContent: content, isDirty: false, ...object }
}
