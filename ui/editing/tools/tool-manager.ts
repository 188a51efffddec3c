import { draftIsEmpty } from '../geometry/draft'
import type { Pixel } from '../geometry/plane'
import { activeSession, editStore, type ToolId, useGeometryEditStore } from '../store'
import { drawTool } from './draw-tool'
import { editVerticesTool, moveFeatureTool, selectTool } from './modify-tools'
import { addPointTool, circleTool, freehandTool, rectangleTool } from './shape-tools'
import { type DrawingTool, preview, type ToolContext, type ToolPointerEvent } from './tool'
import { offsetTraceTool, traceTool } from './trace-tools'

const ALL_TOOLS: readonly DrawingTool[] = [
  selectTool,
  drawTool,
  editVerticesTool,
  moveFeatureTool,
  addPointTool,
  rectangleTool,
  circleTool,
  freehandTool,
  traceTool,
  offsetTraceTool,
]

const toolById = (id: ToolId | null) => ALL_TOOLS.find((tool) => tool.id === id)

/** Hands each pointer gesture on the map to the active tool, and tells the tools when they are switched. */
export class ToolManager {
  private readonly unsubscribe: () => void

  constructor(private readonly context: ToolContext) {
    let lastToolId = editStore().activeToolId
    this.unsubscribe = useGeometryEditStore.subscribe(() => {
      const previous = lastToolId
      lastToolId = editStore().activeToolId
      if (previous === lastToolId) return
      toolById(previous)?.onDeactivate?.(context)
      preview().closeContextMenu()
      this.activeTool?.onActivate?.(context)
    })
  }

  /** The tool may change while no map is shown, so what it had begun goes with the map. */
  dispose() {
    this.unsubscribe()
    this.activeTool?.onDeactivate?.(this.context)
  }

  get activeTool(): DrawingTool | undefined {
    return toolById(editStore().activeToolId)
  }

  /** While "add another?" is asked, the last row is done and the next does not exist yet. */
  get suspended(): boolean {
    return editStore().pendingRowAdd
  }

  private get listener(): DrawingTool | undefined {
    return this.suspended ? undefined : this.activeTool
  }

  get isUnderWay(): boolean {
    const session = activeSession()
    return this.activeTool?.isUnderWay?.() ?? (session !== null && !draftIsEmpty(session.draft))
  }

  cursor(): string | null {
    return this.listener?.cursor() ?? null
  }

  handleClick(event: ToolPointerEvent) {
    this.listener?.onClick?.(event, this.context)
  }

  handleDblClick(event: ToolPointerEvent) {
    this.listener?.onDblClick?.(event, this.context)
  }

  /** True when the tool has captured the gesture. */
  handleMouseDown(event: ToolPointerEvent): boolean {
    return this.listener?.onMouseDown?.(event, this.context) ?? false
  }

  handleMouseMove(event: ToolPointerEvent) {
    this.listener?.onMouseMove?.(event, this.context)
  }

  handleMouseUp(event: ToolPointerEvent) {
    this.listener?.onMouseUp?.(event, this.context)
  }

  handleContextMenu(event: ToolPointerEvent, inWindow: Pixel) {
    const items = this.listener?.onContextMenu?.(event, this.context) ?? []
    if (items.length > 0) preview().openContextMenu(inWindow.x, inWindow.y, items)
  }
}
