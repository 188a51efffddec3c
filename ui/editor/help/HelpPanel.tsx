/*
 * Runs the help panel: a browser-like history of views, a search box and the view now on show. The
 * views get the open function and call it to move on, so navigation from links, chips and searches
 * ends in the same history state. Back and Forward step through that state without a new request.
 */
import { ChevronLeft, ChevronRight, House } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { IconButton } from '@/core/components/IconButton'
import { Panel, PanelHeader, SearchBox } from '@/core/components/Panel'
import { Spinner } from '@/core/components/Spinner'
import { DocView } from './DocView'
import { TervikPanelView, TervikView } from './guide/GuideViews'
import { HomeView } from './HomeView'
import { HtmlViewer } from './HtmlViewer'
import { PackageView } from './PackageView'
import { ResultsView } from './ResultsView'
import { searchView } from './requests'
import { breadcrumb, goBack, goForward, type HelpView, navigate, type OpenView, START } from './views'

const SEARCH_DELAY_MS = 400

export function HelpPanel() {
  const [history, setHistory] = useState(START)
  const [busy, setBusy] = useState(false)

  // A ready view is shown at once, while a promise first turns the spinner on. A rejected promise
  // and a null reply both leave the current view and the history untouched.
  async function open(wanted: HelpView | Promise<HelpView | null>) {
    if (!(wanted instanceof Promise)) return setHistory((current) => navigate(current, wanted))
    setBusy(true)
    const view = await wanted.catch(() => null)
    setBusy(false)
    // The updater form applies the reply to the history as it is on arrival; the user may have
    // moved on during the wait.
    if (view) setHistory((current) => navigate(current, view))
  }

  // The key below is the length of the back list, so a step that changes it mounts the view anew,
  // and state from one page does not leak into the next page of the same type.
  const crumb = breadcrumb(history.view)
  return (
    <Panel label="Help" className="bg-panel">
      <PanelHeader className="pl-1.5">
        <IconButton
          icon={ChevronLeft}
          label="Back"
          disabled={history.back.length === 0}
          onClick={() => setHistory(goBack)}
        />
        <IconButton
          icon={ChevronRight}
          label="Forward"
          disabled={history.forward.length === 0}
          onClick={() => setHistory(goForward)}
        />
        <IconButton icon={House} label="Home" onClick={() => open({ type: 'home' })} />
        <HelpSearch busy={busy} onSearch={(query) => open(searchView(query))} />
      </PanelHeader>
      {crumb && <p className="flex-none truncate border-b px-3 py-1 text-2xs text-muted">{crumb}</p>}
      <CurrentView key={history.back.length} view={history.view} open={open} />
    </Panel>
  )
}

/**
 * Keeps the typed text to itself and reports trimmed, non-empty queries.
 */
function HelpSearch({ busy, onSearch }: { busy: boolean; onSearch(query: string): void }) {
  const [text, setText] = useState('')
  // A ref outlives renders without causing one, so a later keystroke can still cancel the timer.
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Stops a pending search from firing after the panel is gone.
  useEffect(() => () => clearTimeout(timer.current), [])

  // The old timer is cleared before the query is checked, so emptying the box also cancels a
  // waiting search. Keystrokes less than 400 ms apart lead to one search, 400 ms after the last.
  // Enter passes a delay of 0 and thereby replaces the waiting search instead of adding a second.
  function search(typed: string, delay: number) {
    clearTimeout(timer.current)
    const query = typed.trim()
    if (query) timer.current = setTimeout(() => onSearch(query), delay)
  }

  return (
    <div className="relative ml-1 flex min-w-0 flex-1 items-center">
      <SearchBox
        placeholder="Search functions & packages..."
        className="flex-1 [&>input]:h-6 [&>input]:pr-7"
        value={text}
        onChange={(typed) => {
          setText(typed)
          search(typed, SEARCH_DELAY_MS)
        }}
        onKeyDown={(event) => event.key === 'Enter' && search(text, 0)}
      />
      {busy && <Spinner className="absolute right-2 size-3.5" />}
    </div>
  )
}

/**
 * The type field decides the component and also narrows the view, so each case can pass on the
 * fields of its own kind.
 */
function CurrentView({ view, open }: { view: HelpView; open: OpenView }) {
  switch (view.type) {
    case 'home':
      return <HomeView open={open} />
    case 'tervik':
      return <TervikView onPanel={(panel) => open({ type: 'tervik-panel', panel })} />
    case 'tervik-panel':
      return <TervikPanelView panel={view.panel} />
    case 'results':
      return <ResultsView view={view} open={open} />
    case 'doc':
      return <DocView view={view} open={open} />
    case 'package':
      return <PackageView view={view} open={open} />
    case 'vignette':
      return <HtmlViewer html={view.html} />
  }
}
