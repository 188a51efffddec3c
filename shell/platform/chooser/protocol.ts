import type { Transport } from '../../bridge/page-side'
import type { DialogOptions } from '../platform'

export type Place = { name: string; path: string }
export type Entry = Place & { isFolder: boolean; size: number; modifiedMs: number }
/** `trail` leads from the root to the folder itself. */
export type Listing = { path: string; trail: Place[]; entries: Entry[] }

export type ChooserSetup = {
  options: DialogOptions
  places: Place[]
  start: Listing
  /** As the user's theme file has them, unchecked. */
  appearance: { theme?: unknown; uiScale?: unknown }
}

/** What the user confirmed: a name or a whole path, in a folder, under a filter. */
export type Entered = { folder: string; name: string; filterIndex: number }
export type Decision = { action: 'choose' | 'enter' | 'ask-to-replace'; path: string; name: string }

/** What the chooser's page may ask of the shell. */
export type ChooserRequests = {
  setup(): Promise<ChooserSetup>
  list(folder: string): Promise<Listing>
  createFolder(parent: string, name: string): Promise<string>
  decide(entered: Entered): Promise<Decision>
  finish(path: string | null): Promise<void>
}

declare global {
  var chooserTransport: Transport
}
