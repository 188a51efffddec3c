/*
 * Lists the hits of a help search, or a notice when there are none. Each row offers up to two
 * targets, the hit itself and its package, and passes the promise of the chosen view to open.
 */
import { EmptyState } from '@/core/components/Panel'
import { ScrollArea } from '@/core/components/ScrollArea'
import type { HelpSearchHit } from '@/core/r/protocol'
import { Link } from './page-parts'
import { docView, packageView, vignetteView } from './requests'
import type { OpenView, ViewOf } from './views'

export function ResultsView({ view, open }: { view: ViewOf<'results'>; open: OpenView }) {
  // A search that succeeded without hits still arrives here as a view with an empty list;
  // searchView gives null only when the reply brings no result.
  if (view.results.length === 0) return <EmptyState title="No results found." />
  return (
    <ScrollArea className="flex-1">
      <ul className="py-1">
        {view.results.map((hit) => (
          <ResultRow key={`${hit.name}::${hit.package}`} hit={hit} open={open} />
        ))}
      </ul>
    </ScrollArea>
  )
}

/**
 * A vignette can be opened only with its package, so a hit without one falls back to docView.
 * There an empty package name becomes null.
 */
function ResultRow({ hit: { name, package: pkg, source, title, type }, open }: { hit: HelpSearchHit; open: OpenView }) {
  return (
    <li className="relative px-3 py-1.5 text-xs hover:bg-hover">
      <div className="flex items-baseline gap-2">
        {/* The name's button spreads over the row; the package's lies above it. */}
        <button
          type="button"
          className="truncate font-medium font-mono after:absolute after:inset-0"
          onClick={() => open(type === 'vignette' && pkg ? vignetteView(pkg, name) : docView(name, pkg || null))}
        >
          {name}
        </button>
        {pkg && (
          <Link className="relative" onClick={() => open(packageView(pkg))}>
            {pkg}
          </Link>
        )}
        {source === 'loaded' && <span className="ml-auto text-2xs text-success">loaded</span>}
      </div>
      {title && <p className="truncate text-muted">{title}</p>}
    </li>
  )
}
