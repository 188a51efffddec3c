import type { Locator } from 'playwright-core'
import type { App } from './app'
import { MapDriver, type Place } from './map'

/** The map while geometry is edited on it. */
export class EditingDriver extends MapDriver {
  constructor(private readonly edited: App) {
    super(edited)
  }

  get ribbon(): Locator {
    return this.panel.getByRole('toolbar', { name: 'Geometry editing' })
  }
  get saveButton(): Locator {
    return this.button(/^Save Edits/)
  }
  get saveDialog(): Locator {
    return this.edited.page.getByRole('dialog', { name: 'Save Edits' })
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.edited.page.keyboard.press(key)
  }

  /** Waits until a row is open for drawing and the map has come to rest. */
  async inSession(): Promise<void> {
    await this.ribbon.getByText(/ — row \d+/).waitFor()
    await this.drawn()
  }

  /** Turns edit mode on if it is off, and opens the feature at that place. */
  async pick(place: Place): Promise<void> {
    if (await this.button('Edit').isVisible()) await this.button('Edit').click()
    await this.ribbon.getByText('Edit Mode — click').waitFor()
    await this.drawn()
    await this.click(place)
    await this.inSession()
  }

  /** The window's pixel nearest to a place, and the place that is exactly there. */
  async onPixel(place: Place): Promise<{ x: number; y: number; place: Place }> {
    const point = await this.point(place)
    const pixel = { x: Math.round(point.x), y: Math.round(point.y) }
    return { ...pixel, place: await this.place(pixel) }
  }

  /** Drags the handle at `from` by so many pixels and gives the place where it was dropped. */
  async dragBy(from: Place, dx: number, dy: number): Promise<Place> {
    const { mouse } = this.edited.page
    const { x, y } = await this.onPixel(from)
    await mouse.move(x, y)
    await mouse.down()
    await mouse.move(x + dx, y + dy, { steps: 4 })
    await mouse.up()
    return this.place({ x: x + dx, y: y + dy })
  }

  async clickAll(...places: Place[]): Promise<void> {
    for (const place of places) await this.click(place)
  }

  async choose(menuTitle: string | RegExp, entry: string): Promise<void> {
    await this.ribbon.getByTitle(menuTitle).click()
    await this.edited.page.getByRole('menuitem', { name: entry }).click()
    await this.edited.page.getByRole('menu').waitFor({ state: 'detached' })
  }

  /** Enter, and "Finish" to the question whether to add another. */
  async complete(): Promise<void> {
    await this.press('Enter')
    await this.ribbon.getByRole('button', { name: /^Finish/ }).click()
  }

  async save(): Promise<void> {
    await this.saveButton.click()
    await this.saveDialog.getByRole('button', { name: 'Save selected' }).click()
    await this.saveDialog.waitFor({ state: 'detached' })
    await this.drawn()
  }

  /** In the open Save Edits dialog. */
  async discard(): Promise<void> {
    await this.saveDialog.getByRole('button', { name: 'Discard selected' }).click()
    await this.edited.page.getByRole('button', { name: 'Discard', exact: true }).click()
  }
}
