import { lazy, Suspense } from 'react'
import { cn } from '@/core/components/cn'
import { Panel } from '@/core/components/Panel'
import { useEditorStore } from '@/core/stores/editor'
import { DataViewer } from '@/dataviewer/DataViewer'
import { TabBar } from './TabBar'

// The editor component is the largest part of the page; the rest of the window doesn't wait for it.
export const loadScriptEditor = () => import('./script/ScriptEditor')
const ScriptEditor = lazy(async () => ({ default: (await loadScriptEditor()).ScriptEditor }))

export function CodeEditor() {
  const viewerTab = useEditorStore((store) => {
    const active = store.getActiveTab()
    return active?.type === 'data-viewer' ? active : null
  })
  return (
    <Panel label="Editor" className="bg-panel">
      <TabBar />
      <div className="relative flex min-h-0 flex-1 flex-col">
        {viewerTab && <DataViewer key={viewerTab.id} tab={viewerTab} />}
        {/* Only hidden behind a viewer, at its full size: undo histories and scroll positions stay. */}
        <div
          inert={viewerTab !== null}
          className={cn('absolute inset-0 flex flex-col', viewerTab && 'invisible opacity-0')}
        >
          <Suspense>
            <ScriptEditor />
          </Suspense>
        </div>
      </div>
    </Panel>
  )
}
