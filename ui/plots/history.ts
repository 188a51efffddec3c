import { debouncer } from '@/core/debouncer'
import { endAll } from '@/core/end-all'
import { createJsonFileStore } from '@/core/json-file'
import { elements, isText, member } from '@/core/records'
import { usePlottingStore } from './store'

export type PlotHistory = { plots: string[]; currentIndex: number }

const file = createJsonFileStore('plots.json', 'Plots')

export function buildPlotHistory(): PlotHistory {
  const { plots, currentIndex } = usePlottingStore.getState()
  return { plots, currentIndex }
}

/** Shows a stored history. An index that points at no plot selects the last one. */
export function applyPlotHistory(stored: unknown): void {
  const plots = elements(member(stored, 'plots')).filter(isText)
  const index = member(stored, 'currentIndex')
  const currentIndex = typeof index === 'number' && index in plots ? index : plots.length - 1
  usePlottingStore.setState({ plots, currentIndex, isOpen: plots.length > 0 })
}

/**
 * Has a history written. Where the text that holds it would be longer than the browser allows, the oldest plots stay out
 * of it; gives how many.
 */
export async function writeWhatFits(history: unknown, write: (history: unknown) => Promise<void>): Promise<number> {
  const plots = elements(member(history, 'plots'))
  const currentIndex = Number(member(history, 'currentIndex'))
  for (let omitted = 0; ; ) {
    try {
      await write(omitted === 0 ? history : { plots: plots.slice(omitted), currentIndex: currentIndex - omitted })
      return omitted
    } catch (failure) {
      if (!(failure instanceof RangeError) || omitted === plots.length) throw failure
      // In steps, since each try takes a second or more.
      omitted += Math.ceil((plots.length - omitted) / 20)
    }
  }
}

const savePlots = () =>
  writeWhatFits(buildPlotHistory(), file.writeOrThrow).catch((failure) =>
    console.warn('[Plots] Failed to save:', failure),
  )

export async function loadPlots(): Promise<void> {
  const stored = await file.read()
  if (elements(stored.plots).length > 0) applyPlotHistory(stored)
}

export function setupPlotsAutosave(): () => void {
  const save = debouncer(savePlots, 1000)
  return endAll(
    usePlottingStore.subscribe((now, before) => now.plots !== before.plots && save.trigger()),
    save.cancel,
  )
}
