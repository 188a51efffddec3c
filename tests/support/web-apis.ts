/** The Web APIs mode of the Data Connector, worked as a user would. */
import type { Locator } from 'playwright-core'
import type { App } from './app'

export type WebApis = ReturnType<typeof webApis>

export function webApis(app: App) {
  const dialog = () => app.page.getByRole('dialog', { name: 'Data Connector' })
  const button = (name: string, within = dialog()) => within.getByRole('button', { name, exact: true })
  const preview = () => dialog().getByRole('region', { name: 'Preview' })

  /** Chooses in a picker the option whose label is `option`. */
  async function pick(picker: string, option: string, within: Locator = dialog()) {
    await button(picker, within).click()
    await dialog()
      .getByPlaceholder('Filter…')
      .fill(option.split('\n')[0] ?? '')
    await dialog().getByRole('option').getByText(option, { exact: true }).click()
  }

  /** The preview's rows, once it has ended. */
  async function previewRows(): Promise<Record<string, string>[]> {
    await preview().and(app.page.locator('[aria-busy=false]')).waitFor()
    const [names = [], ...rows] = await preview()
      .locator('tr')
      .evaluateAll((rows) => rows.map((row) => [...row.children].map((cell) => cell.textContent)))
    return rows.map((cells) => Object.fromEntries(cells.map((cell, i) => [names[i], cell])))
  }

  /** By an outside origin, the stand-in that answers in its place. */
  const standIns: Record<string, string> = {}

  /** A browser opens on a built-in server, which no test may ask. */
  const cutOffOutside = () =>
    app.page.evaluate((standIns) => {
      const { stream } = desktopBridge.ai
      desktopBridge.ai.stream = (request, handlers) => {
        const url = request.url.replace(/^https:\/\/[^/]*/, (origin) => standIns[origin] ?? 'http://127.0.0.1:1')
        return stream({ ...request, url }, handlers)
      }
    }, standIns)

  async function close() {
    if (await dialog().isVisible()) await button('Close').click()
  }

  async function tryServer(url: string, name = '') {
    if (!(await dialog().getByLabel('Base URL').isVisible())) await button('Add server').click()
    await dialog().getByLabel('Server name').fill(name)
    await dialog().getByLabel('Base URL').fill(url)
    await button('Add & verify').click()
  }

  return {
    dialog,
    button,
    preview,
    pick,
    previewRows,
    tryServer,
    close,
    standIns,
    code: () => dialog().getByLabel('Generated R code').innerText(),

    /** Opens the dialog afresh on a provider's chip. */
    async open(provider: string) {
      await close()
      await cutOffOutside()
      await app.page.getByRole('button', { name: 'Data Connector' }).click()
      await button('Web APIs').click()
      await button(provider, dialog().getByRole('navigation')).click()
    },

    async addServer(url: string, name = '') {
      await tryServer(url, name)
      await dialog().getByLabel('Base URL').waitFor({ state: 'detached' })
    },

    /** `op` is the operator's label. Values are picked where the form offers a list, else typed. */
    async addFilter(column: string, op: string, ...values: string[]) {
      await button('Add filter').click()
      const row = dialog().getByRole('group', { name: 'Filter', exact: true }).last()
      await pick('Column', column, row)
      await row.getByLabel('Operator').selectOption({ label: op })
      await row.getByText('Loading values…').waitFor({ state: 'detached' })
      for (const [i, value] of values.entries()) {
        if (await button('Value', row).isVisible()) await pick('Value', value, row)
        else {
          const box = row.locator('input').nth(op === 'between' ? i : 0)
          await box.fill(value)
          await box.press('Enter')
        }
      }
    },

    async runPreview() {
      await button('Run preview').click()
      return previewRows()
    },

    /** Loads into `name` and waits for the dialog to close; throws the footer's error. */
    async load(name: string) {
      await dialog().getByLabel('Variable name').fill(name)
      await button('Load').click()
      const failure = dialog().locator('footer').getByRole('alert')
      await app.page.waitForFunction(
        () => !document.querySelector('[role=dialog]') || document.querySelector('[role=dialog] footer [role=alert]'),
        null,
        { timeout: 100_000 },
      )
      if (await failure.isVisible()) throw new Error(await failure.innerText())
    },
  }
}
