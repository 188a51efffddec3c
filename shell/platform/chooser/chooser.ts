import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { DialogOptions, PlatformWindow, RequestHandler, WindowOptions } from '../platform'
import { createFolder, decide, findPlaces, listFolder } from './browse'
import type { ChooserRequests, ChooserSetup } from './protocol'

type OpenWindow = (options: WindowOptions, requests: Map<string, RequestHandler>) => PlatformWindow

/** The open, save and folder dialogs: a window of our own, the same on every system. */
export class Chooser {
  #window: PlatformWindow | null = null
  #lastFolder = homedir()

  constructor(
    private readonly userDataFolder: string,
    private readonly openWindow: OpenWindow,
  ) {}

  /** One dialog at a time: while one is open, asking again only brings it to the front. */
  async show(options: DialogOptions): Promise<string | null> {
    if (this.#window && !this.#window.isDestroyed) {
      this.#window.bringToFront()
      return null
    }
    let chosen: string | null = null
    const requests: ChooserRequests = {
      setup: () => this.#setup(options),
      list: listFolder,
      createFolder,
      decide: (entered) => decide(options, entered),
      finish: async (path) => {
        chosen = path
        if (path) this.#lastFolder = options.kind === 'open-folder' ? path : dirname(path)
        window.destroy()
      },
    }
    const window = this.openWindow(
      {
        title: options.title,
        size: { width: 800, height: 560 },
        minimumSize: { width: 560, height: 360 },
        bridge: false,
      },
      new Map(Object.entries(requests)),
    )
    this.#window = window
    window.on('page-gone', () => window.destroy())
    return new Promise((resolve) => window.once('closed', () => resolve(chosen)))
  }

  cancel(): void {
    this.#window?.destroy()
  }

  async #setup(options: DialogOptions): Promise<ChooserSetup> {
    const [places, start, appearance] = await Promise.all([
      findPlaces(),
      listFolder(this.#lastFolder).catch(() => listFolder(homedir())),
      readFile(join(this.userDataFolder, 'theme.json'), 'utf8')
        .then((text) => ({ ...JSON.parse(text) }))
        .catch(() => ({})),
    ])
    return { options, places, start, appearance }
  }
}
