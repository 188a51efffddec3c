/*
 * Lays out the R console: a header with the connection and status dots and the clear button, the
 * list of entries, and the input. The ref to the text box is created here because the header's
 * StatusDot and ConsoleInput both receive it.
 */
import { Trash2 } from 'lucide-react'
import { useRef } from 'react'
import { cn } from '@/core/components/cn'
import { IconButton } from '@/core/components/IconButton'
import { Panel, PanelHeader } from '@/core/components/Panel'
import { Tooltip } from '@/core/components/Tooltip'
import { useSessionStore } from '@/core/stores/session'
import { ConsoleInput } from './ConsoleInput'
import { EntryList } from './EntryList'
import { StatusDot } from './StatusDot'

export function Console() {
  const isExecuting = useSessionStore((session) => session.isExecuting)
  const clearConsole = useSessionStore((session) => session.clearConsole)
  const input = useRef<HTMLTextAreaElement>(null)
  return (
    <Panel label="R Console" aria-busy={isExecuting} className="bg-canvas">
      <PanelHeader
        title={
          <>
            R Console <ConnectionDot />
          </>
        }
      >
        <StatusDot input={input} />
        <IconButton icon={Trash2} label="Clear console" onClick={clearConsole} />
      </PanelHeader>
      <EntryList />
      <ConsoleInput box={input} />
    </Panel>
  )
}

/**
 * The dot tells the state by colour alone, so the outer span names it for screen readers. Its
 * padding widens the area that triggers the tooltip, and the equal negative margin keeps the
 * title's layout unchanged.
 */
function ConnectionDot() {
  const connected = useSessionStore((session) => session.wsConnected)
  const state = connected ? 'Connected' : 'Disconnected'
  return (
    <Tooltip text={state}>
      <span role="img" aria-label={state} className="-m-1.5 p-1.5">
        <span className={cn('block size-1.5 rounded-full', connected ? 'bg-success' : 'bg-muted')} />
      </span>
    </Tooltip>
  )
}
