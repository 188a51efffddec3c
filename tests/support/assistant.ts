/** The assistant's panel, as a test's hands and eyes reach it. */
import type { App } from './app'
import { openSettings } from './core'
import { until } from './until'

export const assistant = (app: App) => app.page.locator('section[aria-label="AI Assistant"]:has(textarea)')
export const messageBox = (app: App) => assistant(app).getByLabel('Message')
export const assistantButton = (app: App, name: string | RegExp) =>
  assistant(app).getByRole('button', { name, exact: true })
export const replies = (app: App) => assistant(app).locator('article[aria-label="Assistant"]')

export const toggleAssistant = (app: App) => app.page.getByRole('button', { name: 'AI Assistant' }).click()

/** Points a local provider at `address` in the settings, and opens the panel. */
export async function connectModel(app: App, address: string, provider: 'LM Studio' | 'Ollama' = 'LM Studio') {
  const section = await openSettings(app, 'AI Assistant')
  await section.getByLabel('Provider').selectOption(provider)
  await section.getByLabel('Base URL').fill(provider === 'Ollama' ? address : `${address}/v1`)
  await app.page.keyboard.press('Escape')
  const toggle = app.page.getByRole('button', { name: 'AI Assistant', exact: true })
  if ((await toggle.getAttribute('aria-pressed')) !== 'true') await toggle.click()
  await messageBox(app).waitFor()
}

/** Through the warning, which must not have been dismissed. */
export async function enableAutopilot(app: App): Promise<void> {
  await assistantButton(app, 'Autopilot OFF').click()
  await app.page.getByRole('dialog').getByRole('button', { name: 'Enable Autopilot' }).click()
}

export async function startAsking(app: App, text: string): Promise<void> {
  await messageBox(app).fill(text)
  await messageBox(app).press('Enter')
}

/** Sends a message and waits until the send has ended, well or badly. Gives the reply's text. */
export async function ask(app: App, text: string): Promise<string> {
  const finished = assistant(app).locator('[aria-busy="false"] article[aria-label="Assistant"]')
  const before = await finished.count()
  await startAsking(app, text)
  await until('the reply', async () => (await finished.count()) > before)
  return finished.last().innerText()
}
