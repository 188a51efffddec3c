import { useLayoutEffect, useState } from 'react'
import { StagedEditsPrompt } from '@/editing/StagedEditsPrompt'
import { PlotPopoutView } from '@/plots/PlotPopoutView'
import { EditorLayout } from './layout/EditorLayout'
import { ErrorBoundary } from './layout/ErrorBoundary'
import { startUp, watchApplication } from './lifecycle/start-up'
import { UnsavedChangesDialog } from './projects/UnsavedChangesDialog'
import { QuestionDialog } from './QuestionDialog'

const isPopout = location.hash === '#plot-popout'

export function App() {
  return isPopout ? <PlotPopoutView /> : <MainApp />
}

function Starting() {
  return <p className="grid h-full place-items-center text-muted">Starting R…</p>
}

function MainApp() {
  // Drawn any earlier, the window would flash in the wrong theme and with the wrong tabs.
  const [isRestored, setRestored] = useState(false)

  useLayoutEffect(() => {
    void startUp().then(() => setRestored(true))
    return watchApplication()
  }, [])

  return (
    <>
      <ErrorBoundary>{isRestored ? <EditorLayout /> : <Starting />}</ErrorBoundary>
      {/* Outside the boundary: closing the window asks these, also from the error screen. */}
      <StagedEditsPrompt />
      <UnsavedChangesDialog />
      <QuestionDialog />
    </>
  )
}
