/** The map's export dialogs, as a test works them. */
import { readFileSync } from 'node:fs'
import type { Locator } from 'playwright-core'
import type { App } from './app'
import { MapDriver } from './map'

/**
 * Each key is the end of a menu item's name, each value the title of the dialog it opens; they
 * differ for `IMG`, where "Export to IMG" leads to "Export to Image".
 */
const TITLES = { IMG: 'Export to Image', Tmap: 'Export to Tmap', ggplot: 'Export to ggplot' }

export class ExportDriver {
  /**
   * Set by `open`, which must therefore come before whatever looks inside `dialog`.
   */
  private title = ''

  constructor(private readonly app: App) {}

  get dialog(): Locator {
    return this.app.page.getByRole('dialog', { name: this.title })
  }
  get question(): Locator {
    return this.app.page.getByRole('dialog', { name: 'Replace this file?' })
  }

  async open(kind: keyof typeof TITLES): Promise<void> {
    this.title = TITLES[kind]
    await new MapDriver(this.app).button('Export').click()
    await this.app.page.getByRole('menuitem', { name: `Export to ${kind}` }).click()
    await this.dialog.waitFor()
  }

  async close(): Promise<void> {
    await this.press('Close')
    await this.dialog.waitFor({ state: 'detached' })
  }

  /**
   * `within` is evaluated at each call, so it follows the dialog opened last; pass `question` to
   * answer that one instead.
   */
  press(name: string, within = this.dialog): Promise<void> {
    return within.getByRole('button', { name, exact: true }).click()
  }

  /**
   * Other elements may carry the same label, so only those that are also an `input` count.
   */
  entry(label: string, within = this.dialog): Locator {
    return within.locator('input').and(within.getByLabel(label, { exact: true }))
  }

  /** Unfolds a section of the annotations panel and gives it. */
  async section(name: string): Promise<Locator> {
    const section = this.dialog.getByRole('region', { name, exact: true })
    const header = section.getByRole('button').first()
    // A section that is already open is left alone, since a click would fold it.
    if ((await header.getAttribute('aria-expanded')) === 'false') await header.click()
    return section
  }

  async code(): Promise<string> {
    return (await this.dialog.getByLabel('R code').textContent()) ?? ''
  }

  async runInConsole(): Promise<void> {
    await this.press('Run in Console')
    await this.dialog.getByRole('button', { name: 'Run in Console' }).waitFor({ timeout: 100_000 })
  }

  async choosePreset(name: string): Promise<void> {
    await this.press('Preset')
    await this.app.page.getByRole('menuitem', { name }).click()
  }

  async browse(folder: string): Promise<void> {
    await this.press('Browse')
    await this.app.chooseFile(folder)
    // A typed-in value is no text of the page, so the inputs are asked for it directly. `folder`
    // is handed over because the function runs in the page.
    await this.app.page.waitForFunction(
      (folder) => [...document.querySelectorAll('input')].some(({ value }) => value === folder),
      folder,
    )
  }

  async exportImage(): Promise<void> {
    await this.press('Export')
    await this.dialog.waitFor({ state: 'detached' })
  }
}

type Area = { left: number; top: number; right: number; bottom: number }
type Rgb = readonly number[]
/**
 * `left` and `top` count from the searched area's corner, and one box spans all matches, however
 * scattered.
 */
export type Patch = { count: number; left: number; top: number; width: number; height: number }

/** The size of a picture or of an area in it, and for each colour the pixels close to it with the box around them. */
export function findColors(app: App, file: string | Buffer, colors: Rgb[], slack = 3, area?: Area) {
  // Base64, as the arguments of `evaluate` are serialized on their way to the page.
  const bytes = (typeof file === 'string' ? readFileSync(file) : file).toString('base64')
  return app.page.evaluate(
    async ({ bytes, colors, slack, area }) => {
      const text = atob(bytes)
      const image = await createImageBitmap(new Blob([new Uint8Array(text.length).map((_, i) => text.charCodeAt(i))]))
      const { left = 0, top = 0, right = image.width, bottom = image.height } = area ?? {}
      const [width, height] = [Math.round(right - left), Math.round(bottom - top)]
      const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
      // The negative offset puts the area's corner at 0, 0: with `left` 10 and `right` 30, columns
      // 10 to 29 fill a canvas 20 wide.
      context?.drawImage(image, -Math.round(left), -Math.round(top))
      const data = context?.getImageData(0, 0, width, height).data ?? new Uint8ClampedArray()
      // Inclusive: with a slack of 3, a value of 80 accepts 77 to 83.
      const isNear = (i: number, value: number) => Math.abs(value - (data[i] ?? 0)) <= slack
      // Millions of pixels: nothing is allocated in the loop.
      const patches = colors.map(([red = 0, green = 0, blue = 0]): Patch => {
        // Starts inside out, so the first match sets every edge. Without a match `count` stays 0
        // and the box is meaningless: in an area 400 wide, `width` becomes -400.
        let [count, left, top, right, bottom] = [0, width, height, -1, -1]
        for (let y = 0, i = 0; y < height; y++) {
          for (let x = 0; x < width; x++, i += 4) {
            // Pixels that are at all transparent never match.
            if (data[i + 3] !== 255 || !isNear(i, red) || !isNear(i + 1, green) || !isNear(i + 2, blue)) continue
            count++
            left = Math.min(left, x)
            top = Math.min(top, y)
            right = Math.max(right, x)
            bottom = y
          }
        }
        // Both edges belong to the box, hence the 1: columns 5 to 9 are 5 wide.
        return { count, left, top, width: right - left + 1, height: bottom - top + 1 }
      })
      return { width, height, patches }
    },
    { bytes, colors, slack, area },
  )
}
