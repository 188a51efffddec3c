/*
 * Shows a dialog in its own window and turns its closing into an answer. The page in that window
 * works through a map of requests: it asks for the setup, lists folders, has a name judged, and
 * reports the result with "finish". That stores the path and destroys the window, and the "closed"
 * event then settles the promise that show() awaits.
 */
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { DialogOptions, PlatformWindow, RequestHandler, WindowOptions } from '../platform'
import { createFolder, decide, findPlaces, listFolder } from './browse'
import type { ChooserRequests, ChooserSetup } from './protocol'

type OpenWindow = (options: WindowOptions, requests: Map<string, RequestHandler>) => PlatformWindow
type Dialog = { options: DialogOptions; window: PlatformWindow; answer: Promise<string | null>; timesAsked: number }

/** The open, save and folder dialogs: a window of our own, the same on every system. */
export class Chooser {
  /**
   * Stays set after its window has closed, which is why show() also tests isDestroyed.
   */
  #dialog: Dialog | null = null
  /**
   * Shared by all kinds of dialogs, so one opens where the last choice was made.
   */
  #lastFolder = homedir()

  constructor(
    private readonly userDataFolder: string,
    private readonly openWindow: OpenWindow,
  ) {}

  /** One dialog at a time: asking the same again only brings it to the front. Its answer is for whoever asked last. */
  async show(options: DialogOptions): Promise<string | null> {
    if (this.#dialog && !this.#dialog.window.isDestroyed && isDeepStrictEqual(this.#dialog.options, options)) {
      this.#dialog.window.bringToFront()
    } else {
      this.cancel()
      this.#dialog = this.#open(options)
    }
    const dialog = this.#dialog
    // Two equal requests take turns 1 and 2 on one window. When it closes, only turn 2 matches
    // timesAsked and gets the path; turn 1 gets null.
    const turn = ++dialog.timesAsked
    const path = await dialog.answer
    return turn === dialog.timesAsked ? path : null
  }

  cancel(): void {
    this.#dialog?.window.destroy()
  }

  #open(options: DialogOptions): Dialog {
    let chosen: string | null = null
    const requests: ChooserRequests = {
      setup: () => this.#setup(options),
      list: listFolder,
      createFolder,
      decide: (entered) => decide(options, entered),
      finish: async (path) => {
        chosen = path
        // A chosen folder is remembered itself, a file by the folder that holds it. Cancelling
        // leaves the memory alone.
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
    window.on('page-gone', () => window.destroy())
    // Settles however the window closes. Without a "finish" the answer is null, the same as
    // cancelling.
    const answer = new Promise<string | null>((resolve) => window.once('closed', () => resolve(chosen)))
    return { options, window, answer, timesAsked: 0 }
  }

  async #setup(options: DialogOptions): Promise<ChooserSetup> {
    // None of the optional parts may keep the dialog from opening: a last folder that cannot be
    // listed gives way to home, and a missing or malformed theme file to an empty object.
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
