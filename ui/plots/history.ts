import { debouncer } from '@/core/debouncer'
import { endAll } from '@/core/end-all'
import { createJsonFileStore, isJsonObject } from '@/core/json-file'
import { currentPosition, wasStored } from '@/core/r/message-order'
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
  const others = isJsonObject(history) ? history : {}
  for (let omitted = 0; ; ) {
    try {
      const fitting = { ...others, plots: plots.slice(omitted), currentIndex: currentIndex - omitted }
      await write(omitted === 0 ? history : fitting)
      return omitted
    } catch (failure) {
      if (!(failure instanceof RangeError) || omitted === plots.length) throw failure
      // In steps, since each try takes a second or more.
      omitted += Math.ceil((plots.length - omitted) / 20)
    }
  }
}

let storedPosition: unknown
/** What was written last, or read. */
let written = usePlottingStore.getState().plots
let saving = Promise.resolve()
let isNextPlanned = false

async function store(): Promise<void> {
  isNextPlanned = false
  const history = buildPlotHistory()
  if (history.plots === written) return
  written = history.plots
  try {
    await writeWhatFits({ ...history, position: currentPosition() }, file.writeOrThrow)
  } catch (failure) {
    console.warn('[Plots] Failed to save:', failure)
  }
}

/**
 * Resolves when the file holds the plots. A long history takes many seconds, in which file dialogs wait: so all that comes
 * meanwhile is written together.
 */
export function savePlots(): Promise<void> {
  if (!isNextPlanned) saving = saving.then(store)
  isNextPlanned = true
  return saving
}

/** R sends a reloaded page what came after the console was stored, and the plots may have been stored later. */
export const isPlotStored = () => wasStored(storedPosition)

export async function loadPlots(): Promise<void> {
  const stored = await file.read()
  storedPosition = stored.position
  if (elements(stored.plots).length > 0) applyPlotHistory(stored)
  written = usePlottingStore.getState().plots
}

export function setupPlotsAutosave(): () => void {
  const save = debouncer(savePlots, 1000)
  return endAll(
    usePlottingStore.subscribe((now, before) => now.plots !== before.plots && save.trigger()),
    save.cancel,
  )
}
