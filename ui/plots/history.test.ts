/*
 * Shows that saves requested during a slow write are merged into one more write, using a fake
 * bridge whose writes end only when the test says so.
 */
import { expect, test, vi } from 'vitest'
import { savePlots } from './history'
import { usePlottingStore } from './store'

test('what is drawn while a long history is being written is written together, and every save ends with it', async () => {
  const written: string[][] = []
  // Holds the resolver of the latest write, so each pending write needs its own call.
  let finish = () => {}
  const write = (_path: string, json: string) => {
    written.push(JSON.parse(json).plots)
    return new Promise<void>((resolve) => {
      finish = resolve
    })
  }
  vi.stubGlobal('desktopBridge', { app: { getDataPath: async () => '/data' }, file: { write } })

  const draw = (plot: string) => {
    usePlottingStore.getState().addPlot(plot)
    return savePlots()
  }
  const saves = [draw('a')]
  await expect.poll(() => written).toEqual([['a']])
  saves.push(draw('b'), draw('c'), savePlots())
  finish()
  await expect.poll(() => written).toEqual([['a'], ['a', 'b', 'c']])
  finish()
  await Promise.all(saves)
  await savePlots()
  // The plots haven't changed since the second write, so the last save writes nothing.
  expect(written).toHaveLength(2)
})
