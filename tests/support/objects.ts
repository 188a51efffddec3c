import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { qualifiedPath, rName } from '@/core/r/code'
import type { EditorTab } from '@/core/stores/editor'
import type { App } from './app'
import { until } from './until'

/** A global variable's name, or an object inside a list (`accessPath`) or in another environment. */
export type ObjectAddress = string | { name: string; accessPath?: string; envName?: string }

const ATTEMPTS = 3

async function viewerTab(app: App, address: ObjectAddress): Promise<EditorTab> {
  const object = typeof address === 'string' ? { name: address } : address
  const { name, accessPath = rName(name), envName = '.GlobalEnv' } = object
  const value = qualifiedPath(accessPath, envName)
  const objectClass = await app.r(`cat(if (inherits(${value}, "tbl_dbi")) "tbl_dbi" else class(${value})[1], "\\n")`)
  const blank = { filePath: null, content: '', savedContent: '', isDirty: false }
  const fileName = `${name} [${objectClass}]`
  return {
    ...blank,
    id: randomUUID(),
    type: 'data-viewer',
    fileName,
    objectName: name,
    envName,
    objectClass,
    accessPath,
  }
}

const tabOf = (app: App, name: string) =>
  app.page
    .getByRole('tab')
    .filter({ hasText: new RegExp(`^${name.replace(/[^\w ]/g, '\\$&')} \\[`) })
    .first()

/**
 * Makes these objects the window's data-viewer tabs and shows the first. The tabs are restored by a reload of the page,
 * so call this before anything that a reload forgets.
 */
export async function openInViewer(app: App, ...objects: [ObjectAddress, ...ObjectAddress[]]): Promise<void> {
  const tabs = await Promise.all(objects.map((object) => viewerTab(app, object)))
  const titles = tabs.map(({ fileName }) => fileName)
  // The window saves its own tabs into the same file, and may do so between the write and the reload.
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    writeFileSync(join(app.userData, 'object-tabs.json'), JSON.stringify({ tabs }))
    await app.reload()
    const open = await app.page.getByRole('tab').allTextContents()
    if (titles.every((title) => open.includes(title))) return showInViewer(app, tabs[0]?.objectName ?? '')
  }
  throw new Error(`The window did not restore the tabs ${titles.join(', ')}`)
}

/** Switches to the open tab of that object and waits until its first rows are loaded, or have failed to. */
export async function showInViewer(app: App, name: string): Promise<void> {
  await tabOf(app, name).click()
  const button = app.page
    .getByRole('region', { name: 'Data viewer' })
    .getByRole('button', { name: /^(Refresh|Retry)$/ })
  await until(`the grid of ${name}`, () => button.isEnabled())
}
