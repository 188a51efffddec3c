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

const savePlots = () => file.write(buildPlotHistory())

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
