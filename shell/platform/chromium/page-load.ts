/*
 * Carries requests, results and events between one loaded page and the shell's channel handlers.
 * Incoming pieces are joined by `receive` and sorted by `#dispatch`; whatever goes out passes
 * through `#post` into one outbox, which keeps the order. After `end`, nothing more is queued, and
 * a handler still at work has its result dropped.
 */
import type { Protocol } from 'devtools-protocol'
import { errorMessage } from '../../error-message'
import type { MessageHandler, RequestHandler, Sender } from '../platform'
import { ignoreFailure, type Session } from './devtools'
import { isLastPiece, joinPieces, type PageMessage, RECEIVER, type ShellMessage, toPieces } from './wire'

/** The channels that a window's page may use. */
export type Channels = { requests: Map<string, RequestHandler>; messages: Map<string, MessageHandler> }

/** Messages that concern the window, not a channel. */
export type WindowMessage = Extract<PageMessage, { type: 'key' | 'address' }>

/** The shell's end of the link to one load of one of our pages. */
export class PageLoad implements Sender {
  readonly #ended = new AbortController()
  readonly #outbox: string[] = []
  readonly gone = this.#ended.signal
  readonly receive = joinPieces<PageMessage>((message) => this.#dispatch(message))

  constructor(
    private readonly session: Session,
    readonly context: Protocol.Runtime.ExecutionContextDescription,
    private readonly channels: Channels,
    private readonly tellWindow: (message: WindowMessage) => void,
  ) {}

  send(channel: string, ...args: unknown[]): void {
    this.#post({ type: 'event', channel, args })
  }

  end(): void {
    this.#ended.abort()
  }

  #dispatch(message: PageMessage): void {
    if (message.type === 'request') void this.#answer(message)
    else if (message.type !== 'message') this.tellWindow(message)
    else {
      const handler = this.channels.messages.get(message.channel)
      // Message handlers get this load as their first argument, so they can reply to it; request
      // handlers get only the page's arguments.
      if (handler) Reflect.apply(handler, undefined, [this, ...message.args])
    }
  }

  async #answer({ id, channel, args }: Extract<PageMessage, { type: 'request' }>): Promise<void> {
    try {
      const handler = this.channels.requests.get(channel)
      if (!handler) throw new Error(`No handler for ${channel}`)
      // The `await` inside the `try` turns a rejected promise into a `failure` as well, so the
      // page's request doesn't stay open.
      this.#post({ type: 'result', id, value: await Reflect.apply(handler, undefined, args) })
    } catch (error) {
      this.#post({ type: 'failure', id, message: errorMessage(error) })
    }
  }

  #post(message: ShellMessage): void {
    if (this.gone.aborted) return
    // A piece leaves the outbox only after its turn, so a filled outbox means that a loop is
    // already running and will take the new pieces too.
    const isIdle = this.#outbox.length === 0
    this.#outbox.push(...toPieces(message))
    if (isIdle) void this.#sendOutbox()
  }

  /** The page takes waiting commands before keys and timers, so a long message's pieces go one at a time. */
  async #sendOutbox(): Promise<void> {
    for (let piece = this.#outbox[0]; piece && !this.gone.aborted; piece = this.#outbox[0]) {
      const taken = this.session.send('Runtime.callFunctionOn', {
        uniqueContextId: this.context.uniqueId,
        functionDeclaration: `(piece) => { globalThis[Symbol.for('${RECEIVER}')](piece) }`,
        arguments: [{ value: piece }],
      })
      // Nothing of this message follows its last piece, so there is no wait: a message of one
      // piece leaves within the call to `#post`.
      if (isLastPiece(piece)) ignoreFailure(taken)
      else await taken.catch(() => {})
      this.#outbox.shift()
    }
  }
}
