/** The script editor and the completion list, as a test's hands and eyes reach them. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { App } from './app'

export const activeTab = (app: App) => app.page.getByRole('tab', { selected: true }).first()

export const completions = (app: App) => app.page.getByRole('listbox', { name: 'Completions' })

export const offered = (app: App) =>
  completions(app)
    .getByRole('option')
    .evaluateAll((rows) => rows.map((row) => row.ariaLabel))

/** The lines in sight. */
export const editorText = (app: App) =>
  app.page.locator('.view-line').evaluateAll((lines) =>
    lines
      .toSorted((a, b) => a.getBoundingClientRect().top - b.getBoundingClientRect().top)
      .map((line) => line.textContent.replaceAll('\u00a0', ' '))
      .join('\n'),
  )

export const cursorLine = async (app: App) => Number(await app.page.locator('.active-line-number').textContent())

const untilFocused = (app: App) => app.page.locator('.monaco-editor.focused').waitFor()

/** Opens a blank script, ready for typing. */
export async function newScript(app: App): Promise<void> {
  await app.page.getByRole('button', { name: 'New blank .R file' }).click()
  await untilFocused(app)
}

/** Writes a script file and opens it through the toolbar, ready for typing. Gives its path. */
export async function openScript(app: App, name: string, text: string): Promise<string> {
  const path = join(app.dir, name)
  writeFileSync(path, text)
  await app.page.getByRole('button', { name: 'Open File' }).click()
  await app.chooseFile(path)
  await app.page.getByRole('tab', { name, selected: true }).waitFor()
  await untilFocused(app)
  return path
}
