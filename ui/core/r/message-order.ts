/**
 * The R session server numbers its messages, and each reply names the last one before it. That serves two ends.
 *
 * Order: replies and messages travel on different connections, and a reply can overtake what was sent before it. So it
 * waits here for that.
 *
 * Completeness: a busy R accepts no new socket, and meanwhile the page may be reloaded or the computer sleep. So R keeps
 * its messages, and each new socket asks for those after the last one that arrived. Where a page stands is stored with
 * what it shows, for the page after it. R is told then, and forgets the messages up to there.
 */
import { isJsonObject } from '../json-file'

/** A message that doesn't come within this time of the one before it is taken as lost. */
const PATIENCE_MS = 500

/** The last message that arrived, and the process that numbered it. */
export type Position = { process: string | null; seq: number }

type Waiter = { seq: number; resolve: () => void }

let position: Position = { process: null, seq: 0 }
let waiters: Waiter[] = []
let patience: ReturnType<typeof setTimeout> | undefined
let nudge: (() => void) | null = null

export const currentPosition = () => position

const isPosition = (stored: unknown): stored is Position => isJsonObject(stored) && typeof stored.seq === 'number'

/** At the start of a page: from where the page before it has stored what it showed. */
export function goOnFrom(stored: unknown): void {
  if (isPosition(stored)) position = stored
}

/** Each process begins to count anew. False when this is another one than before. */
export function follow(process: string | null): boolean {
  if (process === position.process) return true
  position = { process, seq: 0 }
  return false
}

/** Whether what was stored at that position holds the present message already. */
export const wasStored = (stored: unknown) =>
  isPosition(stored) && stored.process === position.process && stored.seq >= position.seq

function release(upTo: number): void {
  const due = waiters.filter((waiter) => waiter.seq <= upTo)
  waiters = waiters.filter((waiter) => waiter.seq > upTo)
  clearTimeout(patience)
  if (waiters.length > 0) {
    patience = setTimeout(release, PATIENCE_MS, Infinity)
    nudge?.()
  }
  for (const waiter of due) waiter.resolve()
}

/** A socket opened. `sendAnything` makes TCP acknowledge at once, which frees what the server holds back. */
export function startListening(sendAnything: () => void): void {
  nudge = sendAnything
}

export function stopListening(): void {
  nudge = null
  release(Infinity)
}

/** False for a message that has arrived before, over another socket. */
export function noteMessage(seq: number): boolean {
  if (seq <= position.seq) return false
  position = { ...position, seq }
  release(seq)
  return true
}

export function untilMessage(seq: number): Promise<void> {
  if (!nudge || !(seq > position.seq)) return Promise.resolve()
  return new Promise((resolve) => {
    waiters.push({ seq, resolve })
    release(position.seq)
  })
}
