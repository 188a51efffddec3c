import { Fragment, lazy, type ReactElement, Suspense } from 'react'
import { useAiStore } from '@/ai/store'
import { cn } from '@/core/components/cn'
import { reveal } from '@/core/components/reveal'
import { Spinner } from '@/core/components/Spinner'
import { HelpPanel } from '@/editor/help/HelpPanel'
import { useHelpStore } from '@/editor/help/store'
import { useSpatialStore } from '@/layers/spatial-store'
import { PlottingPanel } from '@/plots/PlottingPanel'
import { usePlottingStore } from '@/plots/store'
import { useColumnRoom, useWindowWidth } from './column-room'
import { Divider } from './Divider'
import {
  HELP_SHARE_LIMITS,
  HELP_WIDTH_LIMITS,
  helpModeLimits,
  MIN_WIDTH,
  rowWidth,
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

/**
 * Help and the side panels: side by side where the window has room for that, else one below the other. Their tree is
 * always the same, so that opening help or a panel reloads no map.
 */
export function RightColumn() {
  const { help, helpShare } = useLayoutSizes()
  const { right: room } = useColumnRoom()
  const isHelpOpen = useHelpStore((s) => s.isOpen)
  const isOpen = {
    plot: usePlottingStore((s) => s.isOpen),
    spatial: useSpatialStore((s) => s.isOpen),
    ai: useAiStore((s) => s.isOpen),
  }
  const panels = PANEL_META.filter(({ id }) => isOpen[id])
  const ids = panels.map(({ id }) => id)
  const hasPanels = panels.length > 0
  const isStacked = panels.length > 1 && rowWidth(ids) > (isHelpOpen ? Math.min(help, room) : room)
  const hasOwnWidth = isHelpOpen || isStacked
  const minWidth = hasOwnWidth ? HELP_WIDTH_LIMITS[0] : rowWidth(ids)

  return (
    <>
      {hasOwnWidth && (
        <Divider
          label={isHelpOpen ? 'Resize help' : 'Resize panels'}
          size="help"
          limits={HELP_WIDTH_LIMITS}
          panel="right"
        />
      )}
      <div className="flex flex-col" style={{ width: hasOwnWidth ? help : undefined, minWidth }}>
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
        <SidePanels panels={panels} isBelowHelp={isHelpOpen} isStacked={isStacked} />
      </div>
    </>
  )
}

/** The assistant's message box alone takes what does for another panel. */
const STACKED_HEIGHT = { plot: 'min-h-48', spatial: 'min-h-48', ai: 'min-h-[min(20rem,100%)]' }

type SidePanelsProps = { panels: SidePanel[]; isBelowHelp: boolean; isStacked: boolean }

function SidePanels({ panels, isBelowHelp, isStacked }: SidePanelsProps) {
  const sizes = useLayoutSizes()
  const windowWidth = useWindowWidth()
  const last = panels.at(-1)
  if (!last) return null

  return (
    <div className={cn('flex min-h-0 flex-1', isStacked && 'flex-col divide-y overflow-y-auto')}>
      {panels.map(({ id, name, content }, index) => {
        const fills = isStacked || (isBelowHelp && id === last.id)
        const label = `Resize ${name}`
        // In a crowded row the left panels give way first, so that a divider stays under the pointer.
        const flexShrink = isBelowHelp ? 1 : 100 ** (panels.length - index)
        return (
          <Fragment key={id}>
            {!isBelowHelp && !isStacked && (
              <Divider label={label} size={id} limits={sidePanelLimits(id, windowWidth)} panel="right" />
            )}
            <div
              // It may open out of sight, below others.
              ref={reveal}
              className={cn('flex flex-col overflow-hidden', isStacked && STACKED_HEIGHT[id], fills && 'flex-1')}
              style={isStacked ? undefined : { width: sizes[id], minWidth: MIN_WIDTH[id], flexShrink }}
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
