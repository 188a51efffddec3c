/** The dialogs that style the map, as a test opens them. */
import type { Locator } from 'playwright-core'
import { hexChannels } from '@/styling/colors'
import type { App } from './app'
import { MapDriver, type Rgba } from './map'

export const opaque = (hex: string): Rgba => [...hexChannels(hex), 255]

export class StyleDialogs {
  private readonly map: MapDriver

  constructor(private readonly app: App) {
    this.map = new MapDriver(app)
  }

  /** The one that is open. */
  get dialog(): Locator {
    return this.app.page.getByRole('dialog')
  }

  /** The map's panel. While a dialog is open, nothing behind it has a role to be found by. */
  get behind(): Locator {
    return this.app.page.locator('section[aria-label="Spatial editor"]')
  }

  section(name: string): Locator {
    return this.dialog.getByRole('region', { name, exact: true })
  }

  press(name: string, within = this.dialog): Promise<void> {
    return within.getByRole('button', { name, exact: true }).click()
  }

  slide(name: string, value: number): Promise<void> {
    return this.dialog.getByRole('slider', { name, exact: true }).fill(String(value))
  }

  async openForLayer(name: string, button: 'Edit Symbology' | 'Label settings' = 'Edit Symbology'): Promise<void> {
    await (await this.map.row(name)).getByRole('button', { name: button }).click()
    await this.dialog.waitFor()
  }

  async openSettings(of: 'Legend' | 'North Arrow'): Promise<void> {
    await this.map.button('Map Settings').click()
    await this.app.page.getByRole('menuitem', { name: `${of} settings` }).click()
    await this.dialog.waitFor()
  }

  async close(): Promise<void> {
    await this.press('Close')
    await this.dialog.waitFor({ state: 'detached' })
  }

  /** Leaves the map without a dialog and without layers. */
  async clear(): Promise<void> {
    if (await this.dialog.isVisible()) await this.close()
    await this.map.removeAll()
  }
}
