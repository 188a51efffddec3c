/*
 * Carries messages between the page and the shell. Outgoing ones are cut into pieces and queued
 * for the binding. Incoming pieces enter through a global function, are joined, and either settle
 * the promise that waits under the message's id or become an event for the channel's listeners.
 */
import type { Transport } from '../../../bridge/page-side'
import { joinPieces, type PageMessage, RECEIVER, type ShellMessage, toPieces } from '../wire'

/** Sends messages in their order. Between the pieces of a long one the page gets to draw and to answer keys. */
export function createPost(binding: (piece: string) => void): (message: PageMessage) => void {
  const queue: string[] = []
  const sendFirst = () => {
    binding(queue.shift() ?? '')
    if (queue.length > 0) setTimeout(sendFirst)
  }
  return (message) => {
    // Read before the push fills the queue. If earlier pieces are left, a pending timer reaches
    // the new ones in turn.
    const isIdle = queue.length === 0
    queue.push(...toPieces(message))
    if (isIdle) sendFirst()
  }
}

/** The page's end of the link to the shell. */
export function createTransport(post: (message: PageMessage) => void): Transport {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const events = new EventTarget()
  let lastId = 0

  const receive = (message: ShellMessage) => {
    if (message.type === 'event') {
      events.dispatchEvent(new CustomEvent(message.channel, { detail: message.args }))
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.type === 'result') request?.resolve(message.value)
    else request?.reject(new Error(message.message))
  }
  Object.defineProperty(globalThis, Symbol.for(RECEIVER), { value: joinPieces(receive) })

  return {
    request: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        post({ type: 'request', id, channel, args })
        // If post throws, as it does for arguments that JSON cannot hold, the promise is rejected
        // and no entry stays behind.
        waiting.set(id, { resolve, reject })
      }),
    send: (channel, ...args) => post({ type: 'message', channel, args }),
    on(channel, listener) {
      const forward = (event: Event) => event instanceof CustomEvent && Reflect.apply(listener, undefined, event.detail)
      events.addEventListener(channel, forward)
      return () => events.removeEventListener(channel, forward)
    },
  }
}
