/*
 * Puts a toolbar above a row of three columns, which scrolls sideways once their minimum widths no
 * longer fit the window. The left and centre columns take those minimums from useColumnRoom, and
 * stores decide which panels the left one holds. The centre splits its height between editor and
 * console by a share that the divider between them changes. While the layout is mounted, a window
 * listener also opens a file on Ctrl+O or Cmd+O.
 */
import { useEffect } from 'react'
import { useDatabaseStore } from '@/core/stores/databases'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import { CodeEditor } from '@/editor/CodeEditor'
import { Console } from '@/editor/console/Console'
import { openScriptFile } from '@/editor/save-tab'
import { DatabasePanel } from '@/panels/databases/DatabasePanel'
import { EnvironmentPanel } from '@/panels/environment/EnvironmentPanel'
import { PackagePanel } from '@/panels/packages/PackagePanel'
import { useColumnRoom } from './column-room'
import { Divider } from './Divider'
import { RightColumn } from './RightColumn'
import { EDITOR_SHARE_LIMITS, useLayoutSizes } from './sizes'
import { Toolbar } from './Toolbar'

function openFileOnShortcut(event: KeyboardEvent): void {
  if (event.key !== 'o' || !(event.ctrlKey || event.metaKey)) return
  event.preventDefault()
  event.stopPropagation()
  // A held key repeats the event. The default action is suppressed for each repeat, but only the
  // first press opens a file.
  if (!event.repeat) void openScriptFile()
}

export function EditorLayout() {
  useEffect(() => {
    // On its way down, before the code editor or any other element can take the key.
    window.addEventListener('keydown', openFileOnShortcut, true)
    // The capture flag has to match the one given on adding, or the listener would stay after
    // unmounting.
    return () => window.removeEventListener('keydown', openFileOnShortcut, true)
  }, [])

  return (
    <div className="flex h-full flex-col">
      <Toolbar />
      <main className="flex min-h-0 flex-1 overflow-x-auto overflow-y-hidden">
        <LeftColumn />
        <CentreColumn />
        <RightColumn />
      </main>
    </div>
  )
}

function LeftColumn() {
  const showsEnvironment = useEnvironmentStore((s) => s.isOpen)
  const showsPackages = usePackagesStore((s) => s.isOpen)
  const showsDatabases = useDatabaseStore((s) => s.isOpen)
  // Zero while all three panels are closed. With one open it is 260 px times the UI scale, capped
  // at 1: 208 px at 0.8, but still 260 px at 1.5.
  const { left } = useColumnRoom()
  return (
    <aside
      className="flex w-65 flex-col divide-y overflow-hidden border-r bg-panel empty:hidden"
      style={{ minWidth: left }}
    >
      {showsEnvironment && <EnvironmentPanel />}
      {showsPackages && <PackagePanel />}
      {showsDatabases && <DatabasePanel />}
    </aside>
  )
}

// Made once, these elements spare the two a new drawing at every step of a drag.
const EDITOR = <CodeEditor />
const CONSOLE = <Console />

function CentreColumn() {
  const editorShare = useLayoutSizes((sizes) => sizes.editorShare)
  // At a window width of 1000 px and a scale of 1.5 this is min(510, 400) = 400 px.
  const { centre } = useColumnRoom()
  return (
    <div className="flex flex-1 flex-col overflow-hidden" style={{ minWidth: centre }}>
      <div className="flex min-h-0 flex-none flex-col" style={{ height: `${editorShare}%` }}>
        {EDITOR}
      </div>
      <Divider label="Resize editor" size="editorShare" limits={EDITOR_SHARE_LIMITS} panel="above" />
      <div className="flex min-h-0 flex-1 flex-col">{CONSOLE}</div>
    </div>
  )
}
