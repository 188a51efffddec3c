import type { HelpSearchHit, Vignette } from '@/core/r/protocol'
import { findGuidePanel, type GuidePanelId } from './guide/panels'

/** Each view holds all it shows, so Back and Forward ask R for nothing. */
export type HelpView =
  | { type: 'home' }
  | { type: 'tervik' }
  | { type: 'tervik-panel'; panel: GuidePanelId }
  | { type: 'results'; query: string; results: HelpSearchHit[] }
  | { type: 'doc'; topic: string; pkg: string; html: string; examples: string }
  | {
      type: 'package'
      pkg: string
      title: string
      description: string
      functions: string[]
      vignettes: Vignette[]
    }
  | { type: 'vignette'; pkg: string; name: string; html: string }

export type ViewOf<Type extends HelpView['type']> = Extract<HelpView, { type: Type }>

/** Goes to a view, at once or when it has come. */
export type OpenView = (view: HelpView | Promise<HelpView | null>) => void

export type HelpHistory = { back: readonly HelpView[]; view: HelpView; forward: readonly HelpView[] }

export const START: HelpHistory = { back: [], view: { type: 'home' }, forward: [] }

export const navigate = ({ back, view }: HelpHistory, next: HelpView): HelpHistory => ({
  back: [...back, view],
  view: next,
  forward: [],
})

export function goBack(history: HelpHistory): HelpHistory {
  const view = history.back.at(-1)
  return view ? { back: history.back.slice(0, -1), view, forward: [history.view, ...history.forward] } : history
}

export function goForward(history: HelpHistory): HelpHistory {
  const [view, ...forward] = history.forward
  return view ? { back: [...history.back, history.view], view, forward } : history
}

export function breadcrumb(view: HelpView): string | null {
  switch (view.type) {
    case 'home':
      return null
    case 'tervik':
      return 'Tervik'
    case 'tervik-panel':
      return `Tervik — ${findGuidePanel(view.panel)?.label ?? view.panel}`
    case 'results':
      return `Search: "${view.query}"`
    case 'doc':
      return view.pkg ? `${view.pkg}::${view.topic}` : view.topic
    case 'package':
      return view.pkg
    case 'vignette':
      return `${view.pkg} / ${view.name}`
  }
}
