/*
 * Shows R output in two tabs, plot images and live widget views, each with paging and a button
 * that opens the current item in its own window. Both stores hold a list and a `currentIndex`, and
 * from these the panel picks the one item that the header and the body work on. With an empty list
 * that item is undefined, which disables the buttons that need it and brings up the empty state.
 * The export and chart dialogs hang on one `dialog` value, so at most one is open.
 */
import { ChartColumn, ChevronLeft, ChevronRight, Download, ExternalLink, Image, SquareMousePointer } from 'lucide-react'
import { useEffect, useState } from 'react'
import { IconButton } from '@/core/components/IconButton'
import { EmptyState, Panel, PanelHeader } from '@/core/components/Panel'
import { useSessionStore } from '@/core/stores/session'
import { ChartBuilderDialog } from './ChartBuilderDialog'
import { PlotExportDialog } from './PlotExportDialog'
import { usePlottingStore, useWidgetsStore } from './store'

type Tab = 'plots' | 'active-views'

export function PlottingPanel() {
  const history = usePlottingStore()
  const views = useWidgetsStore()
  const viewCount = views.widgets.length
  const [tab, setTab] = useState<Tab>(viewCount > 0 ? 'active-views' : 'plots')
  const [dialog, setDialog] = useState<'export' | 'chart' | null>(null)
  const plot = history.plots[history.currentIndex]
  const viewId = views.widgets[views.currentIndex]?.id

  // Runs when the number of views changes, not on paging, so a tab picked by hand holds until
  // then. A drop from 3 to 2 also brings up the views; a drop to 0 leaves the tab as it is.
  useEffect(() => {
    if (viewCount > 0) setTab('active-views')
  }, [viewCount])

  const tabButton = (id: Tab, label: string) => (
    <button
      type="button"
      role="tab"
      aria-selected={tab === id}
      onClick={() => setTab(id)}
      className="h-6 truncate rounded px-1.5 font-medium text-muted first:flex-none hover:text-fg aria-selected:text-fg"
    >
      {label}
    </button>
  )

  // `content` is the image source for a plot and the id for a view. The check in `onClick` also
  // narrows its type to a string.
  const popOutButton = (content: string | undefined, popout: { openPopout(content: string): unknown }) => (
    <IconButton
      icon={ExternalLink}
      label="Open in separate window"
      disabled={!content}
      onClick={() => content && popout.openPopout(content)}
    />
  )

  return (
    <Panel label="Plots" className="bg-canvas">
      <PanelHeader className="h-auto min-h-8 flex-wrap gap-0 pl-1.5">
        <div role="tablist" className="flex min-w-0 max-w-fit grow-999 basis-16">
          {tabButton('plots', 'Plots')}
          {tabButton('active-views', viewCount > 0 ? `Active Views (${viewCount})` : 'Active Views')}
        </div>
        {tab === 'plots' ? (
          <>
            <Paging noun="plot" count={history.plots.length} {...history} />
            <IconButton icon={ChartColumn} label="Create chart" onClick={() => setDialog('chart')} />
            {popOutButton(plot, desktopBridge.plot)}
            <IconButton icon={Download} label="Export plot" disabled={!plot} onClick={() => setDialog('export')} />
          </>
        ) : (
          <>
            <Paging noun="view" count={viewCount} {...views} />
            {popOutButton(viewId, desktopBridge.widget)}
          </>
        )}
      </PanelHeader>
      {tab === 'plots' ? <PlotImage plot={plot} /> : <ActiveView id={viewId} />}
      <PlotExportDialog open={dialog === 'export'} onOpenChange={() => setDialog(null)} />
      <ChartBuilderDialog open={dialog === 'chart'} onOpenChange={() => setDialog(null)} />
    </Panel>
  )
}

type PagingProps = { noun: string; count: number; currentIndex: number; goBack(): void; goForward(): void }

/**
 * Index 0 of 3 reads "1 / 3" with Previous disabled, index 2 reads "3 / 3" with Next disabled.
 * With nothing to page, an empty stretch fills the place, so the buttons after it don't move to
 * the left.
 */
function Paging({ noun, count, currentIndex, goBack, goForward }: PagingProps) {
  if (count === 0) return <span className="flex-1" />
  return (
    <div className="flex flex-1 items-center whitespace-nowrap text-muted tabular-nums">
      <IconButton icon={ChevronLeft} label={`Previous ${noun}`} disabled={currentIndex <= 0} onClick={goBack} />
      {currentIndex + 1} / {count}
      <IconButton icon={ChevronRight} label={`Next ${noun}`} disabled={currentIndex >= count - 1} onClick={goForward} />
    </div>
  )
}

function PlotImage({ plot }: { plot?: string }) {
  if (!plot) return <EmptyState icon={Image} title="No plots yet." hint="Run a plot command in the console." />
  return (
    <div className="relative m-3 flex-1">
      <img src={plot} alt="R plot" className="absolute inset-0 m-auto max-h-full max-w-full rounded" />
    </div>
  )
}

function ActiveView({ id }: { id?: string }) {
  const port = useSessionStore((state) => state.rPort)
  if (!id || !port) {
    return (
      <EmptyState
        icon={SquareMousePointer}
        title="No active views yet."
        hint="Run a plotly, leaflet, mapview, or tmap (view mode) command."
      />
    )
  }
  // The key gives every view an iframe of its own, so paging replaces the element and doesn't
  // navigate the old one.
  return (
    <iframe key={id} title="Active View" src={`http://127.0.0.1:${port}/widget/${id}`} className="min-h-0 flex-1" />
  )
}
