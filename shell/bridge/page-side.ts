/*
 * Turns each row of the `BRIDGE` table into a function that works over a given `Transport`, and so
 * builds the object through which the page calls the shell. `createBridge` walks the groups, and
 * `operation` chooses by `kind` between passing a request on, subscribing to an event and opening
 * a stream. State is kept only for replayed events, as the last arguments, and for running
 * streams, as their listeners.
 */
import {
  BRIDGE,
  type BridgeRow,
  type DesktopBridge,
  type EventRow,
  type StreamHandlers,
  type StreamRequest,
  type StreamRow,
  streamChannel,
  type Unsubscribe,
} from './contract'

/** A page's way to the shell, as the platform gives it. */
export type Transport = {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: never[]) => void): Unsubscribe
}

type Listener = (...args: unknown[]) => void

function subscription(transport: Transport, row: EventRow) {
  let last: unknown[] | null = null
  if (row.replayed) {
    // Registered while the bridge is built and never removed; it keeps the latest event only.
    transport.on(row.channel, (...args) => {
      last = args
    })
  }
  return (listener: Listener) => {
    const unsubscribe = transport.on(row.channel, listener)
    // Runs before the caller has its `unsubscribe` in hand, and repeats the event for each
    // listener that is added later.
    if (last) listener(...last)
    return 'lasting' in row ? undefined : unsubscribe
  }
}

function stream(transport: Transport, row: StreamRow, request: StreamRequest, handlers: StreamHandlers): () => void {
  const id = `${Date.now()}-${Math.random().toString(36).slice(2)}`
  const subscriptions = [
    transport.on(streamChannel('meta', id), (meta) => handlers.onMeta(meta)),
    transport.on(streamChannel('chunk', id), (bytes) => handlers.onChunk(bytes)),
    transport.on(streamChannel('done', id), () => {
      // `end` is defined further down, which works because no event can carry this id before the
      // request is sent.
      end()
      handlers.onDone()
    }),
    transport.on(streamChannel('error', id), (message) => {
      end()
      handlers.onError(message)
    }),
  ]
  const end = () => {
    for (const unsubscribe of subscriptions) unsubscribe()
  }
  // Sent after the listeners are in place, or the first answers could be lost.
  transport.send(row.channel, id, request)
  return () => {
    transport.send(row.abortChannel, id)
    end()
  }
}

function operation(transport: Transport, row: BridgeRow) {
  switch (row.kind) {
    case 'request':
      return (...args: unknown[]) => transport.request(row.channel, ...args)
    case 'event':
      return subscription(transport, row)
    case 'one-way':
      return (request: StreamRequest, handlers: StreamHandlers) => stream(transport, row, request, handlers)
  }
}

const mapValues = <From, To>(record: Record<string, From>, convert: (value: From) => To) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, convert(value)]))

export function createBridge(transport: Transport): DesktopBridge {
  const groups: Record<string, Record<string, BridgeRow>> = BRIDGE
  const bridge: unknown = mapValues(groups, (rows) => mapValues(rows, (row) => operation(transport, row)))
  // `DesktopBridge` is this very mapping of the table, written as a type.
  return bridge as DesktopBridge
}
