/*
 * Turns the shell's stream callbacks into a response that is read much like that of `fetch`. The
 * promise settles with the status, while the pieces go into a queue from which `read`, `text` and
 * `json` all take. Whatever one of them has taken is gone for the others.
 */
import type { StreamMeta, StreamRequest } from '@shell/bridge/contract'

type Chunk = { done: false; value: Uint8Array } | { done: true }

export type ProxyResponse = StreamMeta & {
  body: { getReader: () => { read: () => Promise<Chunk> } }
  text: () => Promise<string>
  json: () => Promise<unknown>
}

/** The pieces of one body, between the shell that delivers them and the one reader that takes them. */
class BodyQueue {
  private chunks: Uint8Array[] = []
  private ending: 'complete' | Error | null = null
  /**
   * Resolves the read that waits, and does nothing before there is one. There is room for one
   * waiting read only.
   */
  private wake = () => {}

  push(chunk: Uint8Array): void {
    this.chunks.push(chunk)
    this.wake()
  }

  end(ending: 'complete' | Error): void {
    this.ending = ending
    this.wake()
  }

  /**
   * Drops the pieces not yet read, so the next read throws at once; `end` leaves them to be read
   * first.
   */
  abandon(error: Error): void {
    this.chunks = []
    this.end(error)
  }

  async read(): Promise<Chunk> {
    for (;;) {
      const value = this.chunks.shift()
      if (value) return { done: false, value }
      if (this.ending === 'complete') return { done: true }
      if (this.ending) throw this.ending
      await new Promise<void>((resolve) => {
        this.wake = resolve
      })
    }
  }

  async text(): Promise<string> {
    const decoder = new TextDecoder()
    let text = ''
    for (let chunk = await this.read(); !chunk.done; chunk = await this.read()) {
      // A character's bytes may be split between two pieces: `stream` holds the first part back,
      // and the last `decode` flushes the rest.
      text += decoder.decode(chunk.value, { stream: true })
    }
    return text + decoder.decode()
  }
}

/** Asks an outside server through the shell. Resolves with the status, whatever it is; the body follows in pieces. */
export function proxyFetch(
  url: string,
  { signal, ...request }: Omit<StreamRequest, 'url'> & { signal?: AbortSignal } = {},
): Promise<ProxyResponse> {
  return new Promise((resolve, reject) => {
    const aborted = () => new DOMException('The request was aborted.', 'AbortError')
    if (signal?.aborted) return reject(aborted())

    const body = new BodyQueue()
    const abandon = () => {
      abort()
      body.abandon(aborted())
      reject(aborted())
    }
    // Once the status has arrived, `reject` has no effect and the reader learns of the error from
    // the queue.
    const finish = (ending: 'complete' | Error) => {
      signal?.removeEventListener('abort', abandon)
      body.end(ending)
      if (ending instanceof Error) reject(ending)
    }
    const abort = desktopBridge.ai.stream(
      { url, ...request },
      {
        onMeta: (meta) =>
          resolve({
            ...meta,
            body: { getReader: () => body },
            text: () => body.text(),
            json: async () => JSON.parse(await body.text()),
          }),
        onChunk: (chunk) => body.push(chunk),
        onDone: () => finish('complete'),
        onError: (message) => finish(new Error(message)),
      },
    )
    // Added last, because `abandon` calls `abort`, which has no value until `stream` has returned.
    signal?.addEventListener('abort', abandon, { once: true })
  })
}
