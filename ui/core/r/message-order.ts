/**
 * Replies and broadcasts travel on different connections, and a reply can overtake what was sent before it.
 * The server numbers its messages and names the last one in each reply; the reply waits here for that one.
 */

/** A message that doesn't come within this time of the one before it is taken as lost. */
const PATIENCE_MS = 500

type Waiter = { seq: number; resolve: () => void }

let lastSeq = 0
let waiters: Waiter[] = []
let patience: ReturnType<typeof setTimeout> | undefined
let nudge: (() => void) | null = null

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
  lastSeq = 0
  nudge = sendAnything
}

export function stopListening(): void {
  nudge = null
  release(Infinity)
}

export function noteMessage(seq: number): void {
  lastSeq = seq
  release(seq)
}

export function untilMessage(seq: number): Promise<void> {
  if (!nudge || !(seq > lastSeq)) return Promise.resolve()
  return new Promise((resolve) => {
    waiters.push({ seq, resolve })
    release(lastSeq)
  })
}
