/** Machines differ, so a figure is a ratio or a difference against a baseline measured in the same run. */

type Figure = { name: string; value: number; limit: number; unit: 'times' | 'ms'; detail?: string }

/** Prints one line of the report; a figure over its limit is marked, and fails nothing. */
export function report({ name, value, limit, unit, detail }: Figure): void {
  const shown = value.toFixed(unit === 'times' ? 2 : 1)
  const verdict = value <= limit ? 'ok  ' : 'OVER'
  process.stdout.write(`${verdict} ${name}: ${shown} ${unit}, at most ${limit}${detail ? ` (${detail})` : ''}\n`)
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN
}

/** The median time of `runs` runs in milliseconds. */
export async function timeOf(work: () => unknown, runs = 5): Promise<number> {
  const times: number[] = []
  for (let run = 0; run < runs; run++) {
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  return median(times)
}
