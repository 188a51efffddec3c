import { setTimeout as sleep } from 'node:timers/promises'

const TIMEOUT_MS = 60_000

/** Waits for the first truthy value of `look`. Unlike `expect.poll` it works in hooks too. */
export async function until<Value>(what: string, look: () => Value | Promise<Value>) {
  const deadline = Date.now() + TIMEOUT_MS
  for (;;) {
    const value = await look()
    if (value) return value
    if (Date.now() > deadline) throw new Error(`Gave up waiting for ${what}`)
    await sleep(25)
  }
}
