import type { CapacityProbe } from '../web/contract'

type Probed = Omit<CapacityProbe, 'prompt'> & { reply?: unknown }

/** The largest page that a server answers, found by halving; `floor` when it answers none. */
export async function probePageSize(
  requestedPageSize: number,
  floor: number,
  ask: (size: number) => Promise<unknown>,
): Promise<Probed> {
  const found = (size: number) => ({ requestedPageSize, workingPageSize: size, reduced: size < requestedPageSize })
  for (let size = requestedPageSize; size >= floor; size = Math.floor(size / 2)) {
    const reply = await ask(size).catch(() => undefined)
    if (reply !== undefined) return { ...found(size), reply }
  }
  return found(floor)
}
