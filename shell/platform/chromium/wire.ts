import type { Size } from '../platform'

/** The function through which a page speaks to the shell. */
export const BINDING = 'tervikToShell'
/** The key, for `Symbol.for`, of the page's function through which the shell answers. */
export const RECEIVER = 'tervik.fromShell'

/** What the preload script is told about its window. */
export type PageSettings = {
  /** Only the top frame of these origins is ours. */
  origins: string[]
  /** The global that our page gets. */
  api: 'desktopBridge' | 'chooserTransport' | null
  title: string | null
  minimumSize: Size
  confirmClose: boolean
  reservedKeys: string[]
}

export type PageMessage =
  | { type: 'request'; id: number; channel: string; args: unknown[] }
  | { type: 'message'; channel: string; args: unknown[] }
  | { type: 'key'; key: string }
  | { type: 'address'; address: string }

export type ShellMessage =
  | { type: 'result'; id: number; value?: unknown }
  | { type: 'failure'; id: number; message: string }
  | { type: 'event'; channel: string; args: unknown[] }

// A single message of about 100 MB ends the browser, and each megabyte holds the page up for some 50 ms.
const PIECE_LENGTH = 250_000
const MORE = '+'
const LAST = '.'

function packBytes(this: Record<string, unknown>, key: string, value: unknown): unknown {
  // `value` has been through `toJSON` already, which turns a Buffer into a list of numbers.
  const original = this[key]
  if (!(original instanceof Uint8Array)) return value
  let binary = ''
  for (let at = 0; at < original.length; at += 8192) binary += String.fromCharCode(...original.subarray(at, at + 8192))
  return { $bytes: btoa(binary) }
}

function unpackBytes(_key: string, value: unknown): unknown {
  if (typeof value !== 'object' || value === null || !('$bytes' in value)) return value
  return Uint8Array.from(atob(String(value.$bytes)), (character) => character.charCodeAt(0))
}

export function toPieces(message: PageMessage | ShellMessage, pieceLength = PIECE_LENGTH): string[] {
  const text = JSON.stringify(message, packBytes)
  const pieces: string[] = []
  for (let start = 0; start < text.length; ) {
    let end = start + pieceLength
    // Half a surrogate pair would not survive the way as UTF-8.
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end += 1
    pieces.push((end < text.length ? MORE : LAST) + text.slice(start, end))
    start = end
  }
  return pieces
}

export const isLastPiece = (piece: string) => piece.startsWith(LAST)

/** Gives a function that takes pieces in their order and delivers each finished message. */
export function joinPieces<Message>(deliver: (message: Message) => void): (piece: string) => void {
  let unfinished = ''
  return (piece) => {
    const text = unfinished + piece.slice(1)
    unfinished = piece.startsWith(MORE) ? text : ''
    if (isLastPiece(piece)) deliver(JSON.parse(text, unpackBytes))
  }
}
