/*
 * Shows the connector's dialog with a switch between three panes. The mode lives in the connector
 * store, not in the component, so a reopened dialog comes back to the pane last used. `PANES`
 * turns the mode into a component, and switching unmounts the pane before it.
 */
import { type ComponentType, useEffect } from 'react'
import { SegmentedControl } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { useClose } from '../use-close'
import { WebApisTab } from '../web/WebApisTab'
import { BrowsePane } from './BrowsePane'
import { ManualPane } from './ManualPane'
import { type Mode, useConnectorStore } from './store'

const MODES: readonly { value: Mode; label: string }[] = [
  { value: 'browse', label: 'Browse Sources' },
  { value: 'webapis', label: 'Web APIs' },
  { value: 'manual', label: 'Manual' },
]

/** Each fills a column of fixed height: it scrolls by itself and brings its own footer. */
const PANES: Record<Mode, ComponentType<{ onClose(): void }>> = {
  browse: BrowsePane,
  webapis: WebApisTab,
  manual: ManualPane,
}

export default function Connector({ onClose }: { onClose(): void }) {
  const mode = useConnectorStore((s) => s.mode)
  // The panes get this wrapped callback, while the modal's own closing calls `onClose` directly.
  const close = useClose(onClose)
  const Pane = PANES[mode]

  // Runs once per opening. The store outlives the dialog, so an error from the last opening must
  // be cleared here. The keys are not waited for: the panes may draw before they arrive.
  useEffect(() => {
    void useApiKeysStore.getState().init()
    useConnectorStore.setState({ error: null })
  }, [])

  return (
    <Modal
      title="Data Connector"
      onClose={onClose}
      className="top-[6vh] h-200 max-h-[88vh] w-240"
      bodyClassName="flex flex-col overflow-hidden p-0"
    >
      <div className="flex flex-none border-b px-4 py-2">
        <SegmentedControl
          label="Mode"
          className="w-88"
          options={MODES}
          value={mode}
          onChange={(mode) => useConnectorStore.setState({ mode })}
        />
      </div>
      <Pane onClose={close} />
    </Modal>
  )
}
