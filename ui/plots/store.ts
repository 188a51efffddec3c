import { create } from 'zustand'

type Paging = {
  /** The entry shown; -1 exactly when there is none. */
  currentIndex: number
  goBack: () => void
  goForward: () => void
}

const turnTo = (index: number, count: number) => ({ currentIndex: Math.min(count - 1, Math.max(0, index)) })

type PlottingState = Paging & {
  isOpen: boolean
  /** PNG data URLs, oldest first. */
  plots: string[]
  toggleOpen: () => void
  ensureOpen: () => void
  addPlot: (dataUrl: string) => void
}

export const usePlottingStore = create<PlottingState>((set) => ({
  isOpen: false,
  plots: [],
  currentIndex: -1,
  toggleOpen: () => set((s) => ({ isOpen: !s.isOpen })),
  ensureOpen: () => set((s) => (s.isOpen ? s : { isOpen: true })),
  addPlot: (dataUrl) => set((s) => ({ plots: [...s.plots, dataUrl], currentIndex: s.plots.length, isOpen: true })),
  goBack: () => set((s) => turnTo(s.currentIndex - 1, s.plots.length)),
  goForward: () => set((s) => turnTo(s.currentIndex + 1, s.plots.length)),
}))

type WidgetsState = Paging & {
  /** The htmlwidget views and HTML documents that R has announced, oldest first. */
  widgets: { id: string }[]
  addWidget: (id: string) => void
}

export const useWidgetsStore = create<WidgetsState>((set) => ({
  widgets: [],
  currentIndex: -1,
  addWidget: (id) => set((s) => ({ widgets: [...s.widgets, { id }], currentIndex: s.widgets.length })),
  goBack: () => set((s) => turnTo(s.currentIndex - 1, s.widgets.length)),
  goForward: () => set((s) => turnTo(s.currentIndex + 1, s.widgets.length)),
}))

/** A reloaded page hears of some twice: in R's list of all, and by the messages that it has missed. */
export function showWidget(id: string): void {
  const { widgets, addWidget } = useWidgetsStore.getState()
  if (!widgets.some((widget) => widget.id === id)) addWidget(id)
  usePlottingStore.getState().ensureOpen()
}
