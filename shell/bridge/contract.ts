/**
 * Everything the window may ask of the desktop shell. The page's `desktopBridge`, the shell's registration and the
 * types of both derive from the one table below. Code of the window imports only types from here.
 */

export type RInstallation = { path: string; version: string }
/**
 * `path` is the listed folder joined with `name`. A link to a folder has `isDirectory` false,
 * because the listing looks at the link itself.
 */
export type DirectoryEntry = { name: string; path: string; isDirectory: boolean }
/**
 * A path that can't be examined comes as `exists: false` with both numbers 0, so a `size` of 0
 * alone doesn't tell an empty file from a missing one.
 */
export type FileStatus = { exists: boolean; size: number; mtimeMs: number }
/**
 * `envRDataPath` lies in a temporary folder made for this one unpacking and is null when the
 * bundle holds no environment.
 */
export type UnpackedBundle = { projectJson: string; envRDataPath: string | null }
export type ZoomDirection = 'in' | 'out'
export type Unsubscribe = () => void

/**
 * Aborting has no field here: it goes over the stream row's second channel, with the id that the
 * page side gives the stream.
 */
export type StreamRequest = { url: string; method?: string; headers?: Record<string, string>; body?: string }
export type StreamMeta = { ok: boolean; status: number; statusText: string }
/**
 * The page side drops its listeners before it calls `onDone` or `onError`, so either one is the
 * last call. A stream that the caller aborts ends without them.
 */
export type StreamHandlers = {
  onMeta(meta: StreamMeta): void
  onChunk(bytes: Uint8Array): void
  onDone(): void
  onError(message: string): void
}

/**
 * Parameters of type `never[]` let any function type meet the constraint; with `unknown[]`,
 * `(path: string) => void` would be refused.
 */
type Signature = (...args: never[]) => unknown

// `signature` and `payload` exist only as types.
type RequestRow<F extends Signature = Signature> = { kind: 'request'; channel: string; signature?: F }
/**
 * `Payload` is the tuple of the listener's arguments: `[dataUrl: string]` gives a callback with
 * one string, `[]` one without arguments.
 */
export type EventRow<Payload extends unknown[] = unknown[]> = {
  kind: 'event'
  channel: string
  /**
   * Stays unset at run time, but must be declared: without a field that mentions `Payload`, `infer
   * Payload` would have nothing to infer from.
   */
  payload?: Payload
  /** A listener that comes late still gets the last event. */
  replayed?: true
}
/** An event whose listeners stay for the life of the page. */
export type LastingEventRow<Payload extends unknown[] = unknown[]> = EventRow<Payload> & { lasting: true }
/**
 * `channel` carries the stream's id and its request, `abortChannel` the id alone. Answers come
 * back on the channels that `streamChannel` derives from the id.
 */
export type StreamRow = { kind: 'one-way'; channel: string; abortChannel: string }
/**
 * `kind` tells requests, events and streams apart. A lasting event shares the kind `event` and is
 * recognised by its `lasting` field.
 */
export type BridgeRow = RequestRow | EventRow | LastingEventRow | StreamRow

/**
 * The channel string says nothing about `F`, so each row must spell out its signature.
 */
const request = <F extends Signature>(channel: string): RequestRow<F> => ({ kind: 'request', channel })
const event = <Payload extends unknown[] = []>(channel: string): EventRow<Payload> => ({ kind: 'event', channel })
/**
 * The spread keeps `kind: 'event'`, so these rows are subscribed to like the others and differ
 * only in giving no way to unsubscribe.
 */
const lastingEvent = <Payload extends unknown[]>(channel: string): LastingEventRow<Payload> => ({
  ...event<Payload>(channel),
  lasting: true,
})
/**
 * The page side starts listening to such a row while it builds the bridge, which is how an event
 * sent before the page's own listener exists can still reach it.
 */
const replayedEvent = <Payload extends unknown[]>(channel: string): EventRow<Payload> => ({
  ...event<Payload>(channel),
  replayed: true,
})
const stream = (channel: string, abortChannel: string): StreamRow => ({ kind: 'one-way', channel, abortChannel })

/** The chosen path, or null when the user cancels. */
type Chosen = string | null

/** Group, operation, channel, kind. */
export const BRIDGE = {
  r: {
    /** Fails when R could not be started, and tells why. */
    getPort: request<() => number | null>('r:getPort'),
    isReady: request<() => boolean>('r:isReady'),
    getToken: request<() => string | null>('r:getToken'),
    detectInstallations: request<() => RInstallation[]>('r:detectInstallations'),
    getConfiguredPath: request<() => string | null>('r:getConfiguredPath'),
    setAndRestartR: request<(path: string) => void>('r:setAndRestartR'),
    browseRscript: request<() => Chosen>('r:browseRscript'),
    interrupt: request<() => void>('r:interrupt'),
    onRestarted: event('r:restarted'),
  },
  system: {
    onResume: event('system:resume'),
  },
  power: {
    block: request<() => void>('power:block'),
    unblock: request<() => void>('power:unblock'),
  },
  dialog: {
    openFile: request<() => Chosen>('dialog:openFile'),
    saveFile: request<() => Chosen>('dialog:saveFile'),
    openRData: request<() => Chosen>('dialog:openRData'),
    saveRData: request<() => Chosen>('dialog:saveRData'),
    openPackageFile: request<() => Chosen>('dialog:openPackageFile'),
    openDirectory: request<(title?: string) => Chosen>('dialog:openDirectory'),
    openDataFile: request<() => Chosen>('dialog:openDataFile'),
    openTvik: request<() => Chosen>('dialog:openTvik'),
    openWorkspaceFolder: request<() => Chosen>('dialog:openWorkspaceFolder'),
    saveExportFile: request<(format: string) => Chosen>('dialog:saveExportFile'),
    savePlot: request<(format: string) => Chosen>('dialog:savePlot'),
    openProject: request<() => Chosen>('dialog:openProject'),
    saveProject: request<(defaultName?: string) => Chosen>('dialog:saveProject'),
  },
  project: {
    tempEnvPath: request<() => string>('project:tempEnvPath'),
    pack: request<(bundlePath: string, projectJson: string, envRDataPath: string | null) => void>('project:pack'),
    unpack: request<(bundlePath: string) => UnpackedBundle>('project:unpack'),
  },
  file: {
    read: request<(filePath: string) => string>('file:read'),
    write: request<(filePath: string, content: string) => void>('file:write'),
    writeBinary: request<(filePath: string, base64: string) => void>('file:writeBinary'),
  },
  fs: {
    scanTvik: request<(folder: string) => string[]>('fs:scanTvik'),
    listDirectory: request<(folder: string) => DirectoryEntry[]>('fs:listDirectory'),
    fileStat: request<(filePath: string) => FileStatus>('fs:fileStat'),
  },
  shell: {
    showItemInFolder: request<(filePath: string) => void>('shell:showItemInFolder'),
  },
  app: {
    getDataPath: request<() => string>('app:getDataPath'),
    onUiZoom: lastingEvent<[direction: ZoomDirection]>('ui:zoom'),
    onBeforeQuit: replayedEvent('app:before-quit'),
    confirmQuit: request<() => void>('app:confirm-quit'),
  },
  plot: {
    openPopout: request<(dataUrl: string) => void>('plot:open-popout'),
    updatePopout: request<(dataUrl: string) => void>('plot:update-popout'),
    onUpdate: replayedEvent<[dataUrl: string]>('plot:update'),
  },
  widget: {
    openPopout: request<(id: string) => void>('widget:open-popout'),
  },
  ai: {
    stream: stream('ai:fetch', 'ai:abort'),
  },
  /** The system's secret storage. Each operation fails where there is none. */
  secrets: {
    readAll: request<() => Record<string, string>>('secrets:readAll'),
    set: request<(id: string, value: string) => void>('secrets:set'),
    clear: request<(id: string) => void>('secrets:clear'),
  },
} satisfies Record<string, Record<string, BridgeRow>>

/** The events of one stream. */
export const streamChannel = (part: 'meta' | 'chunk' | 'done' | 'error', id: string) => `ai:${part}:${id}`

/**
 * This works because the table uses `satisfies`: an annotation would widen it to plain records and
 * lose the group names and the signature of each row.
 */
type Table = typeof BRIDGE

/**
 * `LastingEventRow` must be tested before `EventRow`, which it also matches; the other way round,
 * `onUiZoom` would promise an `Unsubscribe` that it doesn't return. A request's result is wrapped
 * in a promise: `getPort` becomes `() => Promise<number | null>`.
 */
type Operation<Row> =
  Row extends RequestRow<infer F>
    ? (...args: Parameters<F>) => Promise<ReturnType<F>>
    : Row extends LastingEventRow<infer Payload>
      ? (callback: (...payload: Payload) => void) => void
      : Row extends EventRow<infer Payload>
        ? (callback: (...payload: Payload) => void) => Unsubscribe
        : (request: StreamRequest, handlers: StreamHandlers) => () => void

export type DesktopBridge = { [Group in keyof Table]: { [Name in keyof Table[Group]]: Operation<Table[Group][Name]> } }

/**
 * A handler may answer at once or with a promise, since the page receives a promise in both cases.
 */
type Handler<Row> =
  Row extends RequestRow<infer F> ? (...args: Parameters<F>) => ReturnType<F> | Promise<ReturnType<F>> : never

/** What the shell must supply: one function for every request. */
export type BridgeHandlers = {
  /**
   * The `as` clause turns the name of an event or stream into `never`, which removes the key: `r`
   * needs no `onRestarted`, and `system` and `ai` remain as empty groups. A request without a
   * handler is a type error.
   */
  [Group in keyof Table]: {
    [Name in keyof Table[Group] as Table[Group][Name] extends RequestRow ? Name : never]: Handler<Table[Group][Name]>
  }
}

/**
 * It has to be `var`, because a global `let` or `const` doesn't become a property of `globalThis`.
 */
declare global {
  var desktopBridge: DesktopBridge
}
