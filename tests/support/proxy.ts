/** The shell's outbound requests, answered by a unit test. */
import type { StreamHandlers, StreamRequest } from '@shell/bridge/contract'
import { vi } from 'vitest'

export type Answer = (handlers: StreamHandlers) => void

/** A body that arrives byte by byte, so that every line and every character outside ASCII is split. */
export const byteByByte =
  (body: string, status = 200): Answer =>
  ({ onMeta, onChunk, onDone }) => {
    onMeta({ ok: status === 200, status, statusText: '' })
    for (const byte of new TextEncoder().encode(body)) onChunk(Uint8Array.of(byte))
    onDone()
  }

export function stubProxy(answerTo: (request: StreamRequest) => Answer) {
  const abort = vi.fn()
  const stream = vi.fn((request: StreamRequest, handlers: StreamHandlers) => {
    const answer = answerTo(request)
    queueMicrotask(() => answer(handlers))
    return abort
  })
  vi.stubGlobal('desktopBridge', { ai: { stream } })
  return { abort, stream }
}
