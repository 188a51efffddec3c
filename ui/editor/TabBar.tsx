/*
 * Draws the strip of open tabs, with the buttons that add a blank tab or open the dialog for a new
 * data object. The tabs and the active one live in the editor store: TabBar subscribes to it and
 * passes each tab down, and a tab acts back through setActiveTab or gives its id to
 * requestCloseTab. The active tab also keeps itself scrolled into sight.
 */
import { Braces, ChevronDown, FileCode, Plus, Table, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { cn } from '@/core/components/cn'
import { DropdownMenu, MenuItem } from '@/core/components/DropdownMenu'
import { IconButton } from '@/core/components/IconButton'
import { type EditorTab, useEditorStore } from '@/core/stores/editor'
import { CreateDataDialog } from './create-data/CreateDataDialog'
import { DATA_KINDS, type DataKind } from './create-data/code'
import { requestCloseTab } from './save-tab'

export function TabBar() {
  const { tabs, activeTabId, addTab } = useEditorStore()
  // The chosen kind doubles as the dialog's open flag: null unmounts the dialog, so its component
  // state starts afresh each time.
  const [creating, setCreating] = useState<DataKind | null>(null)
  return (
    <div className="flex h-8 flex-none bg-canvas shadow-[inset_0_-1px_var(--color-line)]">
      <div
        role="tablist"
        aria-label="Open tabs"
        className="flex min-w-0 flex-1 overflow-x-auto [scrollbar-width:none]"
        // Without a scroll bar, an ordinary mouse wheel is the only way to the tabs out of sight.
        onWheel={(event) => event.currentTarget.scrollBy({ left: event.deltaY })}
      >
        {tabs.map((tab) => (
          <Tab key={tab.id} tab={tab} isActive={tab.id === activeTabId} />
        ))}
      </div>
      <div className="flex flex-none items-center px-1.5">
        <IconButton icon={Plus} label="New blank .R file" onClick={() => addTab()} />
        <DropdownMenu
          align="end"
          trigger={<IconButton icon={ChevronDown} label="Create data object" className="w-5" />}
        >
          {DATA_KINDS.map((kind) => (
            <MenuItem key={kind} onSelect={() => setCreating(kind)}>
              Create {kind}
            </MenuItem>
          ))}
        </DropdownMenu>
      </div>
      {creating && <CreateDataDialog open onOpenChange={() => setCreating(null)} type={creating} />}
    </div>
  )
}

/**
 * Whatever is neither of the two named types gets the file icon, so a new tab type looks like a
 * script until it has a case here.
 */
function TabIcon({ type }: Pick<EditorTab, 'type'>) {
  if (type === 'data-viewer') return <Table className="size-3.5 text-accent" />
  if (type === 'function-editor') return <Braces className="size-3.5 text-accent" />
  return <FileCode className="size-3.5 text-muted" />
}

function Tab({ tab, isActive }: { tab: EditorTab; isActive: boolean }) {
  // Reading through getState subscribes to nothing; a tab is redrawn when TabBar, which does
  // subscribe, renders again.
  const { setActiveTab } = useEditorStore.getState()
  const frame = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The parent has to be the scrolling tablist itself. With a wrapper in between, the observer
    // would watch the wrapper and miss a change in the strip's width.
    const strip = frame.current?.parentElement
    if (!isActive || !strip) return
    // Reports at once, and again when a panel that opens narrows the strip.
    const observer = new ResizeObserver(() => frame.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' }))
    observer.observe(strip)
    // Runs when the tab stops being active or is closed; otherwise a former active tab would go on
    // scrolling the strip back to itself.
    return () => observer.disconnect()
  }, [isActive])

  return (
    <div
      ref={frame}
      className={cn(
        'group relative flex max-w-45 flex-none items-center border-t-2 border-r text-xs transition-colors',
        isActive ? 'border-t-accent bg-panel text-fg' : 'border-t-transparent text-muted hover:bg-hover',
      )}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        title={tab.filePath ?? tab.fileName}
        className="flex h-full min-w-0 items-center gap-1.5 pr-7 pb-0.5 pl-2.5"
        onClick={() => setActiveTab(tab.id)}
      >
        <TabIcon type={tab.type} />
        <span className="truncate">
          {tab.fileName}
          {tab.isDirty && <span className="ml-0.5 text-muted">*</span>}
        </span>
      </button>
      <button
        type="button"
        aria-label={`Close ${tab.fileName}`}
        className="absolute right-1 mb-0.5 rounded p-1 text-muted opacity-0 hover:text-error focus-visible:opacity-100 group-hover:opacity-100"
        onClick={() => requestCloseTab(tab.id)}
      >
        <X className="size-3" />
      </button>
    </div>
  )
}
