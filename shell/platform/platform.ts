import type { EventEmitter } from 'node:events'

export type Size = { width: number; height: number }
export type WindowState = 'normal' | 'maximized' | 'fullscreen' | 'minimized'

/** One load of a page. After a reload it is gone, and another takes its place. */
export interface Sender {
  readonly gone: AbortSignal
  send(channel: string, ...args: unknown[]): void
}

export type WindowOptions = {
  size: Size
  minimumSize: Size
  /** Holds over the page's own title. */
  title?: string
  /** Whether the page gets `desktopBridge`. */
  bridge: boolean
  /** Each attempt to close is reported as 'close-requested', and the window stays until it is destroyed. */
  confirmClose?: boolean
  /** With Ctrl or Meta held, these keys are reported as 'key' and never reach the page. */
  reservedKeys?: string[]
}

export type WindowEvents = {
  loaded: []
  'close-requested': []
  closed: []
  key: [key: string]
  /** The page wanted this address in a new window, or in its own place. It got neither. */
  'address-requested': [address: string]
  'page-gone': [reason: string]
  unresponsive: []
}

export interface PlatformWindow extends EventEmitter<WindowEvents> {
  readonly isDestroyed: boolean
  load(address: string): void
  reload(): void
  bringToFront(): void
  /** Closes without a close request. */
  destroy(): void
  /** An event for the page; dropped while there is none. */
  send(channel: string, ...args: unknown[]): void
  repaint(): Promise<void>
  getBounds(): Promise<Size & { state: WindowState }>
  setSize(size: Size): Promise<void>
}

/** Extensions stand without the dot; "*" is every file. */
export type FileFilter = { name: string; extensions: string[] }

export type DialogOptions = {
  kind: 'open-file' | 'open-folder' | 'save'
  title: string
  filters?: FileFilter[]
  proposedName?: string
  canCreateFolders?: boolean
}

export interface PowerBlocker {
  readonly isRunning: boolean
  stop(): void
}

/** Every operation fails where the system has no secret storage. */
export interface SecretStorage {
  readAll(): Promise<Record<string, string>>
  set(id: string, value: string): Promise<void>
  clear(id: string): Promise<void>
}

/** Arguments are plain data and byte arrays from our own pages, whose types vouch for them. */
export type RequestHandler = (...args: never[]) => unknown
export type MessageHandler = (sender: Sender, ...args: never[]) => void

export type PlatformEvents = {
  'all-windows-closed': []
  /** The application was told to end from outside. Its windows are gone already. */
  terminated: []
  /** The very last thing before the process ends: listeners must be synchronous. */
  'before-quit': []
  activated: []
  resumed: []
  'screen-unlocked': []
  'graphics-process-gone': [reason: string]
}

/** What the shell needs of a desktop. Nothing outside this folder knows how it is done. */
export interface DesktopPlatform extends EventEmitter<PlatformEvents> {
  readonly system: NodeJS.Platform
  readonly userDataFolder: string
  readonly resourcesFolder: string
  /** The address of the user interface's page. */
  readonly pageAddress: string
  readonly secrets: SecretStorage
  createWindow(options: WindowOptions): PlatformWindow
  handleRequest(channel: string, handler: RequestHandler): void
  handleMessage(channel: string, handler: MessageHandler): void
  /** The chosen path, or null. A save dialog asks before it names an existing file. */
  showDialog(options: DialogOptions): Promise<string | null>
  /** Anything but HTTP and HTTPS is ignored. */
  openInBrowser(address: string): void
  showInFolder(path: string): void
  blockSleep(): PowerBlocker
  quit(): void
}
