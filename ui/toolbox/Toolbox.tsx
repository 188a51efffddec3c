/*
 * Lets the user pick a tool, fill in its form and carry a pipeline from one tool to the next. The
 * current choice lives in a module-level store, which the component reads on render and its
 * callbacks write to, so it survives unmounting. The form is keyed by tool id, so picking another
 * tool mounts a fresh form.
 */
import { create } from 'zustand'
import { ALL_TOOLS, CATEGORIES } from './operations/catalogue'
import type { ToolPipeline } from './pipeline'
import { ToolDialog } from './ToolDialog'
import { ToolForm } from './ToolForm'

type ToolboxState = { toolId: string; collapsed: readonly string[]; pipeline: ToolPipeline | null }

/** What outlasts the closing of the dialog. */
const useToolboxStore = create<ToolboxState>(() => ({ toolId: 'filter-rows', collapsed: [], pipeline: null }))

const setPipeline = (pipeline: ToolPipeline | null) => useToolboxStore.setState({ pipeline })

export default function Toolbox({ onClose }: { onClose(): void }) {
  const { toolId, collapsed, pipeline } = useToolboxStore()
  const tool = ALL_TOOLS.find(({ id }) => id === toolId)
  // An id that is not in `ALL_TOOLS` renders nothing at all.
  if (!tool) return null
  return (
    <ToolDialog
      title="Toolbox"
      className="h-[90vh] max-h-175 w-215"
      onClose={onClose}
      browser={{
        categories: CATEGORIES,
        searchPlaceholder: 'Search tools…',
        toolId,
        // Another tool keeps the pipeline but marks it incomplete; without a pipeline, `&&` leaves
        // null.
        onSelect: (toolId) =>
          useToolboxStore.setState({ toolId, pipeline: pipeline && { ...pipeline, isComplete: false } }),
        collapsed,
        onCollapse: (collapsed) => useToolboxStore.setState({ collapsed }),
      }}
      pipeline={
        pipeline && {
          start: pipeline.initialDs,
          pipeline,
          current: tool.label,
          onClear: () => setPipeline(null),
        }
      }
    >
      <ToolForm key={toolId} tool={tool} pipeline={pipeline} onPipeline={setPipeline} />
    </ToolDialog>
  )
}
