import type { Locator } from 'playwright-core'
import type { App } from './app'
import { until } from './until'

/** The "Create Chart" dialog as a user works it. */
export class ChartDriver {
  readonly #app: App
  readonly dialog: Locator
  readonly image: Locator
  readonly preview: Locator
  /** The code of every preview asked for since the last opening. */
  previews: string[] = []

  constructor(app: App) {
    this.#app = app
    this.dialog = app.page.getByRole('dialog', { name: 'Create Chart' })
    this.preview = this.dialog.getByRole('region', { name: 'Preview' })
    this.image = this.preview.getByRole('img', { name: 'Chart preview' })
    app.page.on('request', (request) => {
      if (request.url().endsWith('/r/plot-preview') && request.method() === 'POST')
        this.previews.push(request.postDataJSON().code)
    })
  }

  button = (name: string | RegExp) => this.dialog.getByRole('button', { name, exact: true })
  tab = (name: string) => this.dialog.getByRole('tab', { name }).click()
  chip = (name: string) => this.dialog.locator(`[draggable][title^="${name} ("]`)
  slot = (label: string) => this.dialog.getByRole('group', { name: label, exact: true }).getByTitle('Accepts:')
  code = () => this.dialog.getByLabel('Chart code').innerText()

  /** The Plots pane must be open. */
  async open(): Promise<void> {
    if (await this.dialog.isVisible()) await this.button('Close').click()
    this.previews = []
    await this.#app.page.getByRole('button', { name: 'Create chart' }).click()
    await this.dialog.waitFor()
  }

  async choose(dataset: string): Promise<void> {
    const picker = this.dialog.getByRole('combobox', { name: 'Dataset' })
    await picker.fill(dataset)
    await picker.blur()
  }

  /** Holds a variable over a slot, with the button still down. */
  async hold(variable: string, slot: string): Promise<void> {
    await this.chip(variable).hover()
    await this.#app.page.mouse.down()
    // The first move only starts the drag.
    for (const x of [20, 30]) await this.slot(slot).hover({ position: { x, y: 10 } })
  }

  async drag(variable: string, slot: string): Promise<void> {
    await this.hold(variable, slot)
    await this.#app.page.mouse.up()
  }

  /** Waits for the answer to the code as it stands, and gives the preview's text: none with a picture. */
  async previewed(): Promise<string> {
    await until('the preview to be asked for', async () => this.previews.at(-1) === (await this.code()))
    await this.preview.and(this.#app.page.locator('[aria-busy=false]')).waitFor()
    return this.preview.innerText()
  }
}
