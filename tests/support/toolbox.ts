/** The toolbox and Select by Query, handled as a user would. */
import type { Locator } from 'playwright-core'
import type { App } from './app'

export class ToolDriver {
  constructor(
    private readonly app: App,
    private readonly title: 'Toolbox' | 'Select by Query',
  ) {}

  get dialog(): Locator {
    return this.app.page.getByRole('dialog', { name: this.title })
  }
  get preview(): Locator {
    return this.dialog.getByLabel('Code Preview')
  }
  get error(): Locator {
    return this.dialog.getByRole('alert')
  }

  button(name: string): Locator {
    return this.dialog.getByRole('button', { name, exact: true })
  }
  field(name: string): Locator {
    return this.dialog.getByLabel(name, { exact: true }).and(this.dialog.locator('input, select'))
  }
  /** The entries of the open picker. */
  get options(): Locator {
    return this.app.page.getByRole('listbox').getByRole('option')
  }

  /** Opens the dialog anew, on the first tool of that name. */
  async open(tool: string): Promise<void> {
    await this.close()
    await this.app.page.getByRole('button', { name: new RegExp(`^${this.title}$`, 'i') }).click()
    await this.choose(tool)
  }
  async close(): Promise<void> {
    if (await this.dialog.isVisible()) await this.button('Close').click()
  }
  choose(tool: string): Promise<void> {
    return this.dialog.getByRole('navigation').getByRole('button', { name: tool, exact: true }).first().click()
  }

  /** Takes an entry from the list of a dataset or column picker. */
  async pick(field: string, entry: string): Promise<void> {
    await this.field(field).fill(entry)
    await this.options.getByText(entry, { exact: true }).click()
  }

  async addCondition(column: string, operator: string, value: string): Promise<void> {
    await this.button('Add Condition').click()
    await this.field('Column').last().selectOption(column)
    await this.field('Operator').last().selectOption(operator)
    await this.field('Value').last().fill(value)
  }

  /** Presses Run and gives the text of its success or failure. */
  async run(): Promise<string> {
    await this.dialog.getByRole('button', { name: /^Run/ }).click()
    const outcome = this.dialog.locator('footer p').filter({ hasText: /./ })
    return outcome.innerText()
  }
}
