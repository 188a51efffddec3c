/** The workspace panels, as a test's hands and eyes reach them. */
import type { Locator } from 'playwright-core'
import type { App } from './app'

const TOGGLES = {
  Environment: 'Toggle Environment',
  Packages: 'Toggle Packages',
  Databases: 'Toggle Database Connections',
}

export class PanelDriver {
  constructor(
    private readonly app: App,
    private readonly name: keyof typeof TOGGLES,
  ) {}

  get panel(): Locator {
    return this.app.page.getByRole('region', { name: this.name, exact: true })
  }

  button(name: string): Locator {
    return this.panel.getByRole('button', { name, exact: true })
  }

  /** Only rows near the visible ones are drawn: search first in a long tree. Levels count from 1. */
  row(name: string, level?: number): Locator {
    return this.panel.getByRole('treeitem', { name, level, exact: true })
  }

  async show(shown = true): Promise<void> {
    const toggle = this.app.page.getByRole('button', { name: TOGGLES[this.name] })
    if ((await toggle.getAttribute('aria-pressed')) !== String(shown)) await toggle.click()
  }

  search(text: string): Promise<void> {
    return this.panel.getByRole('searchbox').fill(text)
  }

  /** The names of the rows, each after one blank per level below the first. */
  outline(): Promise<string[]> {
    return this.panel
      .getByRole('treeitem')
      .evaluateAll((rows) => rows.map((row) => ' '.repeat(Number(row.ariaLevel) - 1) + row.ariaLabel))
  }

  async unfold(row: Locator): Promise<void> {
    if ((await row.getAttribute('aria-expanded')) === 'false') await row.locator('[data-chevron]').click()
  }

  /** Chooses an entry of the row's menu, or of one of its submenus. */
  async choose(row: Locator | string, ...entries: string[]): Promise<void> {
    await (typeof row === 'string' ? this.row(row) : row).click({ button: 'right' })
    for (const name of entries) await this.app.page.getByRole('menuitem', { name, exact: true }).click()
  }

  /** The entries of the row's menu, disabled ones in brackets. */
  async menu(row: Locator): Promise<string[]> {
    await row.click({ button: 'right' })
    const items = this.app.page.getByRole('menuitem')
    await items.first().waitFor()
    const labels = await items.evaluateAll((all) =>
      all.map(({ ariaDisabled, textContent }) => (ariaDisabled ? `(${textContent})` : textContent)),
    )
    await this.app.page.keyboard.press('Escape')
    return labels
  }

  /** Answers the input that stands in a row's place, or the one for a new environment. */
  async enterName(name: string): Promise<void> {
    await this.panel.getByRole('textbox').fill(name)
    await this.panel.getByRole('textbox').press('Enter')
  }
}

export async function entriesOf(app: App, type: 'input' | 'output' | 'error'): Promise<string[]> {
  return (await app.consoleEntries()).flatMap((entry) => (entry.type === type ? [entry.text] : []))
}
