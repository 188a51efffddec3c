/*
 * Matches answers to commands by id and routes events by session, over one pair of streams. A
 * `Session` is a thin handle without state of its own: `send` files a promise in `#pending`, `on`
 * registers in `#emitters`, and `#receive` settles or emits as messages arrive. When a session
 * detaches or the input closes, `#abandon` rejects what still waits, so that no caller hangs on an
 * answer that can't come.
 */
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

type Incoming = {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: never
  error?: { message: string }
}
type Pending = { sessionId: string | undefined; resolve(result: never): void; reject(error: Error): void }

/** The browser itself, or one of its pages. */
export type Session = {
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>
  on<Name extends keyof Events>(event: Name, listener: (...params: Events[Name]) => void): void
}

/** For commands whose window may close at any moment, when nobody needs the answer any more. */
export const ignoreFailure = (command: Promise<unknown>): void => void command.catch(() => {})

/** A client of Chromium's debugging pipe: JSON messages, each ended by a zero byte. */
export class DevTools {
  /**
   * Created before the maps below, which works because `session` touches them only when `send` or
   * `on` is called.
   */
  readonly browser = this.session(undefined)
  readonly #emitters = new Map<string | undefined, EventEmitter>()
  readonly #pending = new Map<number, Pending>()
  readonly #output: Writable
  #lastId = 0
  #isClosed = false

  constructor(output: Writable, input: Readable) {
    this.#output = output
    let unfinished = ''
    input.setEncoding('utf8').on('data', (text: string) => {
      // Chunks needn't end where messages do. With `ab` left over, the chunk `c\0d\0e` yields the
      // messages `abc` and `d`, and `e` waits for the next chunk.
      const [first = '', ...rest] = text.split('\0')
      const messages = [unfinished + first, ...rest]
      unfinished = messages.pop() ?? ''
      for (const message of messages) this.#receive(JSON.parse(message))
    })
    // A broken pipe means that the browser has ended, and its exit tells that.
    for (const stream of [input, output]) stream.on('error', () => {})
    input.on('close', () => {
      this.#isClosed = true
      this.#abandon(() => true)
    })
    this.browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.#emitters.delete(sessionId)
      this.#abandon((pending) => pending.sessionId === sessionId)
    })
  }

  session(sessionId: string | undefined): Session {
    return {
      send: (method, ...[params]) =>
        new Promise((resolve, reject) => {
          // A command filed after `#abandon` has run would never be settled.
          if (this.#isClosed) return reject(new Error('The window is closed'))
          const id = ++this.#lastId
          this.#pending.set(id, { sessionId, resolve, reject })
          this.#output.write(`${JSON.stringify({ id, sessionId, method, params })}\0`)
        }),
      on: (event, listener) => {
        const emitter = this.#emitters.get(sessionId) ?? new EventEmitter()
        this.#emitters.set(sessionId, emitter.on(event, listener as (...params: unknown[]) => void))
      },
    }
  }

  #receive({ id, sessionId, method, params, result, error }: Incoming): void {
    if (id === undefined) {
      if (method) this.#emitters.get(sessionId)?.emit(method, params)
      return
    }
    const pending = this.#pending.get(id)
    this.#pending.delete(id)
    // A command with nothing to return is answered by an empty object, which is truthy too. An
    // answer to an abandoned command finds no entry and is dropped.
    if (result) pending?.resolve(result)
    else pending?.reject(new Error(error?.message))
  }

  #abandon(isLost: (pending: Pending) => boolean): void {
    for (const [id, pending] of this.#pending) {
      if (!isLost(pending)) continue
      this.#pending.delete(id)
      pending.reject(new Error('The window is closed'))
    }
  }
}
