import type { Protocol } from 'devtools-protocol'
import { errorMessage } from '../../error-message'
import type { MessageHandler, RequestHandler, Sender } from '../platform'
import { ignoreFailure, type Session } from './devtools'
import { joinPieces, type PageMessage, RECEIVER, type ShellMessage, toPieces } from './wire'

/** The channels that a window's page may use. */
export type Channels = { requests: Map<string, RequestHandler>; messages: Map<string, MessageHandler> }

/** Messages that concern the window, not a channel. */
export type WindowMessage = Extract<PageMessage, { type: 'key' | 'address' }>

/** The shell's end of the link to one load of one of our pages. */
export class PageLoad implements Sender {
  readonly #ended = new AbortController()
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
      if (handler) Reflect.apply(handler, undefined, [this, ...message.args])
    }
  }

  async #answer({ id, channel, args }: Extract<PageMessage, { type: 'request' }>): Promise<void> {
    try {
      const handler = this.channels.requests.get(channel)
      if (!handler) throw new Error(`No handler for ${channel}`)
      this.#post({ type: 'result', id, value: await Reflect.apply(handler, undefined, args) })
    } catch (error) {
      this.#post({ type: 'failure', id, message: errorMessage(error) })
    }
  }

  #post(message: ShellMessage): void {
    if (this.gone.aborted) return
    for (const value of toPieces(message)) {
      ignoreFailure(
        this.session.send('Runtime.callFunctionOn', {
          uniqueContextId: this.context.uniqueId,
          functionDeclaration: `(piece) => { globalThis[Symbol.for('${RECEIVER}')](piece) }`,
          arguments: [{ value }],
        }),
      )
    }
  }
}
