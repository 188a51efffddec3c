/*
 * Checks how writeBundle copes with a limit on text length, using a stubbed pack that throws above
 * the limit and records what it accepts.
 */
import { expect, test, vi } from 'vitest'
import { useSessionStore } from '@/core/stores/session'
import { usePlottingStore } from '@/plots/store'
import { buildManifest, writeBundle } from './bundle'

/** Stands for the browser, whose texts end near 512 MB. */
function refuseTextsAbove(limit: number) {
  const written: string[] = []
  const pack = async (_path: string, json: string) => {
    if (json.length > limit) throw new RangeError('Invalid string length')
    written.push(json)
  }
  vi.stubGlobal('desktopBridge', { project: { pack } })
  return written
}

// Each plot takes 480 characters plus two quotes and a comma, so 100 take about 48,300 and fit
// into 50,000, while 80 take about 38,640 and fit into 40,000. The index moves with the dropped
// plots, from 98 to 78. The row without omissions comes first, as the console history is not reset
// between rows.
test.each([
  [50_000, 0],
  [40_000, 20],
])('where a text ends at %i characters, the oldest %i of 100 plots stay out', async (limit, omitted) => {
  const plots = Array.from({ length: 100 }, (_, i) => `plot ${i}`.padEnd(480))
  usePlottingStore.setState({ plots, currentIndex: 98 })
  const written = refuseTextsAbove(limit)
  await writeBundle('/a.tervikproj', { manifest: buildManifest('a', []), environmentFile: null })
  expect(written.map((json) => JSON.parse(json).ui.plots)).toEqual([
    { plots: plots.slice(omitted), currentIndex: 98 - omitted },
  ])
  const told = useSessionStore.getState().consoleHistory.at(-1)?.text
  if (omitted > 0) expect(told).toContain(`left out: ${omitted}.`)
  else expect(told).toBeUndefined()
  // Only the written copy is shortened; the plots in the store stay.
  expect(usePlottingStore.getState()).toMatchObject({ plots, currentIndex: 98 })
})

test('what does not fit without any plot is an error', async () => {
  // Ten characters are too few even for the bare manifest, so the error from pack reaches the
  // caller.
  const written = refuseTextsAbove(10)
  const writing = writeBundle('/a.tervikproj', { manifest: buildManifest('a', []), environmentFile: null })
  await expect(writing).rejects.toThrow('Invalid string length')
  expect(written).toEqual([])
})
