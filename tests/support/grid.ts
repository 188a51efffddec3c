import type { Locator } from 'playwright-core'
import type { App } from './app'
import { until } from './until'

/** The data viewer of the active tab, handled as a user would. Rows and columns are counted from 1. */
export class GridDriver {
  constructor(private readonly app: App) {}

  get viewer(): Locator {
    return this.app.page.getByRole('region', { name: 'Data viewer' })
  }
  get scroller(): Locator {
    return this.viewer.getByRole('region', { name: 'Rows' })
  }
  /** The open cell editor. */
  get field(): Locator {
    return this.viewer.getByLabel('Cell value')
  }

  button(name: string): Locator {
    return this.viewer.getByRole('button', { name, exact: true })
  }
  row(row: number): Locator {
    return this.viewer.locator(`tr[aria-rowindex="${row + 1}"]`)
  }
  rowNumber(row: number): Locator {
    return this.row(row).locator('th')
  }
  cell(row: number, column: number): Locator {
    return this.row(row).locator(`[aria-colindex="${column + 1}"]`)
  }
  header(column: number): Locator {
    return this.viewer.locator(`thead [aria-colindex="${column + 1}"]`)
  }

  title(): Promise<string> {
    return this.viewer.getByRole('heading').innerText()
  }
  /** Each as "name type". */
  async headers(): Promise<string[]> {
    const texts = await this.viewer.locator('thead th').allInnerTexts()
    return texts.slice(1).map((text) => text.replace(/\n+/g, ' '))
  }
  /** The texts of the drawn rows in that column; 0 gives their numbers. */
  column(column: number): Promise<string[]> {
    return this.viewer.locator(`tbody tr > :nth-child(${column + 1})`).allTextContents()
  }

  /** Puts the scroll bar at that share of its way. */
  async scrollTo(share: number): Promise<void> {
    await this.scroller.evaluate((element, to) => {
      element.scrollTop = to * (element.scrollHeight - element.clientHeight)
    }, share)
  }

  /** Clicks a cell once its row has arrived. */
  async open(row: number, column: number): Promise<void> {
    await until(`row ${row}`, async () => (await this.row(row).locator('td').allTextContents()).some(Boolean))
    await this.cell(row, column).click()
  }

  async edit(row: number, column: number, text: string, key = 'Enter'): Promise<void> {
    await this.open(row, column)
    await this.field.fill(text)
    await this.field.press(key)
  }

  async rename(column: number, name: string): Promise<void> {
    await this.header(column).getByRole('button').first().dblclick()
    await this.viewer.getByLabel('Column name').fill(name)
    await this.app.page.keyboard.press('Enter')
  }

  async changeType(column: number, type: string): Promise<void> {
    await this.header(column).getByTitle('Double-click to change type').dblclick()
    await this.app.page.getByRole('menuitem', { name: type, exact: true }).click()
  }

  async choose(target: Locator, item: string): Promise<void> {
    await target.click({ button: 'right' })
    await this.app.page.getByRole('menuitem', { name: item, exact: true }).click()
  }

  /** Drops the column at the left of another. */
  dragColumn(column: number, before: number): Promise<void> {
    return this.drag(this.header(column), this.header(before), 2)
  }
  /** Drops the row above another. */
  dragRow(row: number, before: number): Promise<void> {
    return this.drag(this.rowNumber(row), this.rowNumber(before), 1)
  }

  /** Waits until no reload is under way. */
  async settled(): Promise<void> {
    await until('the grid to be loaded', () => this.button('Refresh').isEnabled())
  }

  private async drag(source: Locator, target: Locator, presses: 1 | 2): Promise<void> {
    const { mouse } = this.app.page
    const [from, to] = [await source.boundingBox(), await target.boundingBox()]
    if (!from || !to) throw new Error('Nothing to drag')
    await mouse.move(from.x + 10, from.y + 10)
    // Sent together, so that a busy machine can't stretch them into two single presses.
    await Promise.all(presses === 2 ? [mouse.down(), mouse.up(), mouse.down({ clickCount: 2 })] : [mouse.down()])
    await mouse.move(to.x + 4, to.y + 4, { steps: 3 })
    await mouse.up()
  }
}
