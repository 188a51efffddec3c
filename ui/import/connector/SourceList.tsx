/*
 * Draws the sidebar in which a user finds a source, expands it and picks one of its datasets. What
 * is shown comes from the connector store, and clicks go to the functions of browse, which change
 * that store, so the components keep no state of their own. A source with a dynamic type also gets
 * a search box and a list of live results above its curated datasets. One expanded source, one
 * dataset search and one list of results are shared by the whole sidebar.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from '@/core/components/cn'
import { ErrorLine } from '@/core/components/fields'
import { SearchBox } from '@/core/components/Panel'
import { Spinner } from '@/core/components/Spinner'
import { chooseKaggleCategory, selectDataset, selectResult, toggleSource, typeDatasetSearch } from './browse'
import { KAGGLE_CATEGORIES } from './kaggle'
import { sourcesByCategory } from './sources/catalogue'
import type { DataSource } from './sources/definition'
import { useConnectorStore } from './store'

export function SourceList() {
  const search = useConnectorStore((s) => s.sourceSearch)
  const groups = sourcesByCategory(search)
  return (
    <nav aria-label="Sources" className="flex w-72 flex-none flex-col border-r">
      <Search
        className="m-2"
        placeholder="Search sources..."
        value={search}
        onChange={(sourceSearch) => useConnectorStore.setState({ sourceSearch })}
      />
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        {groups.map(({ category, sources }) => (
          <section key={category} className="mb-1">
            <h3 className="px-1.5 font-semibold text-2xs text-muted uppercase leading-6 tracking-wider">{category}</h3>
            {sources.map((source) => (
              <Source key={source.id} source={source} />
            ))}
          </section>
        ))}
        {groups.length === 0 && <p className="px-1.5 text-muted leading-6">No results</p>}
      </div>
    </nav>
  )
}

/** The dialog is a form, in which Enter would press Load. */
function Search(props: ComponentProps<typeof SearchBox>) {
  // The props come last, so a caller that passes its own onKeyDown would replace this guard and
  // Enter would submit the form again.
  return <SearchBox onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()} {...props} />
}

/**
 * A button inside a form submits it unless its type says otherwise, hence the explicit type. The
 * class names are taken out of the props first, so that a caller's classes are joined to the
 * shared ones and the spread can't overwrite them.
 */
function Row({ className, ...props }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={cn(
        'flex min-h-6 w-full items-center gap-1.5 rounded px-1.5 text-left -outline-offset-2 transition-colors',
        'hover:bg-hover aria-[current=true]:bg-pick',
        className,
      )}
      {...props}
    />
  )
}

function Source({ source }: { source: DataSource }) {
  // The comparison is made inside the selector, so a row renders again only when its own answer
  // flips, not whenever another source is expanded.
  const isExpanded = useConnectorStore((s) => s.expanded === source)
  // False or undefined unless a curated dataset is selected, and neither equals a dataset object,
  // so no row is then marked as current. The match is by object identity.
  const selected = useConnectorStore((s) => s.selection?.kind === 'dataset' && s.selection.dataset)
  const Chevron = isExpanded ? ChevronDown : ChevronRight
  return (
    <>
      <Row aria-expanded={isExpanded} onClick={() => toggleSource(source)}>
        <Chevron className="size-3.5 flex-none text-muted" />
        <span className="flex-1 truncate">{source.label}</span>
        {source.dynamicType && <span className="font-semibold text-2xs text-success tracking-wide">LIVE</span>}
      </Row>
      {isExpanded && (
        <div className="mb-1 ml-3 border-l pl-2">
          {source.dynamicType === 'kaggle' && <KaggleCategories />}
          {source.dynamicType && <LiveCatalogue source={source} />}
          {source.datasets.map((dataset) => (
            <Row key={dataset.id} aria-current={dataset === selected} onClick={() => selectDataset(source, dataset)}>
              {dataset.label}
            </Row>
          ))}
        </div>
      )}
    </>
  )
}

function KaggleCategories() {
  const current = useConnectorStore((s) => s.kaggleCategory)
  return (
    <div className="flex flex-wrap gap-1 py-1">
      {KAGGLE_CATEGORIES.map((category) => (
        <button
          key={category.id}
          type="button"
          aria-pressed={category === current}
          className="h-5 rounded-full border px-2 text-2xs text-muted transition-colors hover:text-fg aria-pressed:border-accent aria-pressed:bg-pick aria-pressed:text-fg"
          onClick={() => chooseKaggleCategory(category)}
        >
          {category.label}
        </button>
      ))}
    </div>
  )
}

/**
 * Mounted only under the expanded source, which is why a single search text in the store is
 * enough.
 */
function LiveCatalogue({ source }: { source: DataSource }) {
  const search = useConnectorStore((s) => s.datasetSearch)
  return (
    <>
      <Search className="my-1" placeholder="Search datasets..." value={search} onChange={typeDatasetSearch} />
      <LiveResults source={source} />
    </>
  )
}

function LiveResults({ source }: { source: DataSource }) {
  const found = useConnectorStore((s) => s.found)
  // Gives the id for a live or Kaggle selection, false for a curated dataset and undefined for no
  // selection; the last two match no result's id.
  const selectedId = useConnectorStore((s) => s.selection?.kind !== 'dataset' && s.selection?.result.id)
  // A search sets the list to null when it starts, so null means that an answer is still awaited,
  // while an empty list of results is an answer.
  if (!found) {
    return (
      <p className="flex h-6 items-center gap-1.5 px-1.5 text-muted">
        <Spinner className="size-3.5" /> Fetching...
      </p>
    )
  }
  if ('error' in found) return <ErrorLine className="px-1.5 py-1">{found.error}</ErrorLine>
  if (found.results.length === 0) return <p className="px-1.5 text-muted leading-6">No results</p>
  // Ids come from the catalogue's reply, where a missing one may read as empty text and so repeat.
  // The position is unique, and the rows hold no state that a changed order could mix up.
  return found.results.map((result, index) => (
    <Row
      key={index}
      className="flex-col items-stretch justify-center gap-0 py-1"
      title={result.label}
      aria-current={result.id === selectedId}
      onClick={() => selectResult(source, result)}
    >
      <span className="truncate">{result.label}</span>
      {result.description && <span className="truncate text-2xs text-muted">{result.description}</span>}
    </Row>
  ))
}
