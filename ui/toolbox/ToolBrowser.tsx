/*
 * Offers the tools of a dialog in two ways, a text search over all of them and a tree of foldable
 * categories. Both end in onSelect with a tool id. The parent owns the chosen tool and the folded
 * categories, and this component reports changes and draws what comes back. The one state held
 * here is the search text.
 */
import { ChevronRight, Search } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { cn } from '@/core/components/cn'
import { Input } from '@/core/components/fields'
import { OptionList } from '@/core/components/OptionList'
import { reveal } from '@/core/components/reveal'
import { containing, useOptionList } from '@/core/components/use-option-list'
import { type ListedTool, listTools, type ToolCategory } from './model'

export type ToolBrowserProps = {
  categories: readonly ToolCategory[]
  searchPlaceholder: string
  toolId: string
  onSelect(toolId: string): void
  /** The ids of the folded categories. */
  collapsed: readonly string[]
  /**
   * Takes the complete new list, not just the category that changed.
   */
  onCollapse(collapsed: readonly string[]): void
}

type ToolSearchProps = { tools: readonly ListedTool[]; placeholder: string; onPick(tool: ListedTool): void }

function ToolSearch({ tools, placeholder, onPick }: ToolSearchProps) {
  const [query, setQuery] = useState('')
  // Blank text counts as no search: it lists nothing and also suppresses the "No tools found"
  // message, which would otherwise show on focus.
  const isAsking = query.trim() !== ''
  const items = isAsking ? containing(tools, query, ({ label }) => label) : []
  const list = useOptionList({
    items,
    opensOnArrow: false,
    // The text is cleared before the tool is reported, so the field is ready for another search.
    onPick(tool) {
      setQuery('')
      onPick(tool)
    },
    // Escape clears the text when there are matches to dismiss. Other ways of closing the list
    // leave the text in place, and focusing the field opens the list again.
    onDismiss: (by) => by === 'escape' && items.length > 0 && setQuery(''),
  })
  const field = (
    <Input
      {...list.inputProps}
      autoFocus
      aria-label="Search tools"
      className="pl-7"
      placeholder={placeholder}
      value={query}
      onFocus={() => list.open()}
      onChange={({ target }) => {
        // Typing must also open the list, since it may have been closed while the field kept its
        // focus.
        setQuery(target.value)
        list.open()
      }}
    />
  )
  return (
    <div className="relative m-2 flex flex-none items-center">
      <Search className="pointer-events-none absolute left-2 size-3.5 text-muted" />
      <OptionList list={list} anchor={field} rowHeight={2.5} empty={isAsking && 'No tools found'}>
        {({ label, categoryLabel }) => (
          <span className="min-w-0">
            <span className="block truncate">{label}</span>
            <span className="block text-2xs text-muted">{categoryLabel}</span>
          </span>
        )}
      </OptionList>
    </div>
  )
}

/**
 * Doubles as the filter for keys: one that isn't listed gives undefined, and walkTree leaves it to
 * the browser.
 */
const ARROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }

/** The arrows walk the tree. Tab stops only at categories and the chosen tool, or the form would be a hundred presses away. */
function walkTree(event: KeyboardEvent<HTMLButtonElement>): void {
  const step = ARROW_STEPS[event.key]
  if (!step) return
  // Stops the arrow key from scrolling the list as well.
  event.preventDefault()
  // The rows are read from the page in document order at each key press. Tools of folded
  // categories aren't rendered, so the walk passes over them without a check of its own.
  const rows = [...(event.currentTarget.closest('nav')?.querySelectorAll('button') ?? [])]
  // Past either end the index finds nothing, and the focus stays where it is. Tools with a
  // tabIndex of -1 can still be focused this way.
  rows[rows.indexOf(event.currentTarget) + step]?.focus()
}

/** The search and the tree of categories. */
export function ToolBrowser({
  categories,
  searchPlaceholder,
  toolId,
  onSelect,
  collapsed,
  onCollapse,
}: ToolBrowserProps) {
  // Harmless for an open category, because the filter then removes nothing.
  const unfold = (id: string) => onCollapse(collapsed.filter((other) => other !== id))
  function selectSearchResult({ id, categoryId }: ListedTool) {
    // A tool in a folded category has no button. Unfolding its category lets the button appear,
    // and its ref then calls reveal on it.
    unfold(categoryId)
    onSelect(id)
  }
  return (
    <nav aria-label="Tools" className="flex w-48 flex-none flex-col border-r">
      <ToolSearch tools={listTools(categories)} placeholder={searchPlaceholder} onPick={selectSearchResult} />
      <div className="min-h-0 flex-1 overflow-y-auto pb-2">
        {categories.map(({ id, label, tools }) => {
          // The list names the folded categories, so one that was never touched is open.
          const isOpen = !collapsed.includes(id)
          return (
            <section key={id} aria-label={label}>
              <button
                type="button"
                aria-expanded={isOpen}
                className="flex h-7 w-full items-center gap-1 px-2 font-medium hover:bg-hover"
                onKeyDown={walkTree}
                onClick={() => (isOpen ? onCollapse([...collapsed, id]) : unfold(id))}
              >
                <ChevronRight className={cn('size-3.5 text-muted transition-transform', isOpen && 'rotate-90')} />
                {label}
              </button>
              {(isOpen ? tools : []).map((tool) => (
                <button
                  key={tool.id}
                  ref={tool.id === toolId ? reveal : undefined}
                  type="button"
                  title={tool.label}
                  aria-current={tool.id === toolId}
                  className="block h-6 w-full truncate pr-1 pl-6.5 text-left text-soft hover:bg-hover aria-[current=true]:bg-pick aria-[current=true]:text-accent"
                  tabIndex={tool.id === toolId ? 0 : -1}
                  onKeyDown={walkTree}
                  onClick={() => onSelect(tool.id)}
                >
                  {tool.label}
                </button>
              ))}
            </section>
          )
        })}
      </div>
    </nav>
  )
}
