import { Fragment, lazy, type ReactElement, Suspense, useSyncExternalStore } from 'react'
import { useAiStore } from '@/ai/store'
import { cn } from '@/core/components/cn'
import { Spinner } from '@/core/components/Spinner'
import { HelpPanel } from '@/editor/help/HelpPanel'
import { useHelpStore } from '@/editor/help/store'
import { useSpatialStore } from '@/map/model/spatial-store'
import { PlottingPanel } from '@/plots/PlottingPanel'
import { usePlottingStore } from '@/plots/store'
import { Divider } from './Divider'
import {
  HELP_SHARE_LIMITS,
  HELP_WIDTH_LIMITS,
  helpModeLimits,
  MIN_WIDTH,
  type SidePanelId,
  sidePanelLimits,
  useLayoutSizes,
} from './sizes'

// The map's renderer is large, and many sessions never open it.
const SpatialEditor = lazy(async () => ({ default: (await import('@/map/SpatialEditor')).SpatialEditor }))
// So are the assistant's Markdown libraries.
const AiChatPanel = lazy(async () => ({ default: (await import('@/ai/panel/AiChatPanel')).AiChatPanel }))

const onDemand = (panel: ReactElement) => <Suspense fallback={<Spinner className="m-auto" />}>{panel}</Suspense>

type SidePanel = { id: SidePanelId; name: string; content: ReactElement }

// Made once, these elements spare the panels a new drawing at every step of a drag.
const HELP = <HelpPanel />
const PANEL_META: readonly SidePanel[] = [
  { id: 'plot', name: 'plots', content: <PlottingPanel /> },
  { id: 'spatial', name: 'spatial editor', content: onDemand(<SpatialEditor />) },
  { id: 'ai', name: 'AI assistant', content: onDemand(<AiChatPanel />) },
]

function onWindowResize(listener: () => void) {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}

/** Help and the side panels. Their tree is the same with and without help, so that opening it reloads no map. */
export function RightColumn() {
  const { help, helpShare } = useLayoutSizes()
  const isHelpOpen = useHelpStore((s) => s.isOpen)
  const isOpen = {
    plot: usePlottingStore((s) => s.isOpen),
    spatial: useSpatialStore((s) => s.isOpen),
    ai: useAiStore((s) => s.isOpen),
  }
  const panels = PANEL_META.filter(({ id }) => isOpen[id])
  const hasPanels = panels.length > 0

  return (
    <>
      {isHelpOpen && <Divider label="Resize help" size="help" limits={HELP_WIDTH_LIMITS} panel="right" />}
      <div className="flex min-w-0 flex-col" style={{ width: isHelpOpen ? help : undefined }}>
        {isHelpOpen && (
          <div
            className="flex flex-none flex-col overflow-hidden"
            style={{ height: `${hasPanels ? helpShare : 100}%` }}
          >
            {HELP}
          </div>
        )}
        {isHelpOpen && hasPanels && (
          <Divider label="Resize help height" size="helpShare" limits={HELP_SHARE_LIMITS} panel="above" />
        )}
        <SidePanels panels={panels} isBelowHelp={isHelpOpen} />
      </div>
    </>
  )
}

function SidePanels({ panels, isBelowHelp }: { panels: SidePanel[]; isBelowHelp: boolean }) {
  const sizes = useLayoutSizes()
  const windowWidth = useSyncExternalStore(onWindowResize, () => window.innerWidth)
  const last = panels.at(-1)
  if (!last) return null

  return (
    <div className="flex min-h-0 flex-1 overflow-x-auto overflow-y-hidden">
      {panels.map(({ id, name, content }) => {
        const fills = isBelowHelp && id === last.id
        const label = `Resize ${name}`
        return (
          <Fragment key={id}>
            {!isBelowHelp && (
              <Divider label={label} size={id} limits={sidePanelLimits(id, windowWidth)} panel="right" />
            )}
            <div
              className={cn('flex flex-col overflow-hidden', fills && 'flex-1')}
              style={{ width: sizes[id], minWidth: MIN_WIDTH[id] }}
            >
              {content}
            </div>
            {isBelowHelp && !fills && (
              <Divider label={label} size={id} limits={helpModeLimits(id, last.id, sizes.help)} panel="left" />
            )}
          </Fragment>
        )
      })}
    </div>
  )
}
