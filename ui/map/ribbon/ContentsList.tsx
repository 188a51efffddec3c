/*
 * Lists the layers behind a button and lets the user select, show or hide, reorder, restyle, label
 * and remove them. Rows read selection and staged edits from the spatial store themselves and
 * write to it directly, while opening a dialog or removing a layer is passed up to the list.
 * Reordering by mouse and by arrow key meets in one function that works on layer ids. A removal
 * goes straight through unless the layer has staged edits, in which case its id is kept until the
 * question is answered.
 */
import { ChevronDown, Eye, EyeOff, GripVertical, Layers, Trash2, Type } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useRef, useState } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { startDrag } from '@/core/components/drag'
import { IconButton } from '@/core/components/IconButton'
import { Tooltip } from '@/core/components/Tooltip'
import { useDismiss } from '@/core/components/use-dismiss'
import { DiscardingQuestion } from '@/editing/DiscardingQuestion'
import { refreshLayer } from '@/editing/stale-layers'
import { moveLayerId } from '@/layers/layers'
import { useSpatialStore } from '@/layers/spatial-store'
import type { SpatialLayer } from '@/layers/types'
import { removeFromMap } from '../remove-layer'
import { WideOnly } from './EditButtons'
import { LayerPreview } from './LayerPreview'

const spatial = () => useSpatialStore.getState()

/**
 * Takes null so that the hook can be called unconditionally while no layer is being asked about;
 * the lookup then falls back to 0.
 */
const useStagedCount = (layerId: string | null) =>
  useSpatialStore((state) => state.pendingGeometryEdits[layerId ?? '']?.length ?? 0)

/**
 * No target, or the dragged layer itself as target, leaves the order alone. Callers can therefore
 * pass a missing neighbour or an unfinished drag without checking.
 */
function moveLayer(dragged: string, target: string | null | undefined): void {
  const ids = spatial().layers.map(({ id }) => id)
  if (target && target !== dragged) spatial().reorderLayers(moveLayerId(ids, dragged, target))
}

/**
 * Looks through the whole stack of elements under the point, as the topmost one may be an icon or
 * a label inside the row, or something drawn over it. Only the row itself carries the attribute.
 */
function layerIdAt(x: number, y: number): string | null {
  const row = document.elementsFromPoint(x, y).find((element) => element.hasAttribute('data-layer-id'))
  return row?.getAttribute('data-layer-id') ?? null
}

type RowActions = { onSymbology(layerId: string): void; onLabels(layerId: string): void }

type LayerRowProps = RowActions & {
  layer: SpatialLayer
  isDropTarget: boolean
  onRemove(layerId: string): void
  onGripPress(press: MouseEvent): void
  onGripKey(key: KeyboardEvent): void
}

/**
 * The grip is a button as well as a drag handle, so that it can take focus and receive the arrow
 * keys; it is transparent until hovered or focused, but still in the tab order.
 */
function LayerRow({ layer, isDropTarget, onSymbology, onLabels, onRemove, onGripPress, onGripKey }: LayerRowProps) {
  const { id, name, visible } = layer
  const isSelected = useSpatialStore((state) => state.selectedLayerId === id)
  const staged = useStagedCount(id)
  const select = () => spatial().setSelectedLayerId(id)
  const toggleVisibility = () => {
    // Hiding or showing a layer also makes it the selected one.
    select()
    spatial().toggleLayerVisibility(id)
  }
  return (
    <li
      data-layer-id={id}
      aria-label={name}
      className={cn(
        'group flex h-7 items-center rounded pl-0.5',
        isSelected ? 'bg-pick' : 'hover:bg-hover',
        isDropTarget && 'inset-ring inset-ring-accent',
      )}
    >
      <Tooltip text="Edit Symbology">
        <Button
          variant="ghost"
          size="xs"
          aria-label="Edit Symbology"
          className="px-0.5"
          onClick={() => onSymbology(id)}
        >
          <LayerPreview layer={layer} />
        </Button>
      </Tooltip>
      <button type="button" className="flex h-full min-w-0 flex-1 items-center gap-2 px-1.5" onClick={select}>
        <span className={cn('truncate font-medium', !visible && 'text-muted')}>{name}</span>
        {staged > 0 && (
          <span
            title={`${staged} unsaved edit${staged === 1 ? '' : 's'} — use Save Edits`}
            className="rounded-full bg-success/15 px-1.5 text-2xs text-success tabular-nums"
          >
            {staged}
          </span>
        )}
      </button>
      {layer.kind !== 'raster' && (
        <IconButton
          icon={Type}
          label="Label settings"
          active={!!layer.labelSettings?.enabled}
          onClick={() => onLabels(id)}
        />
      )}
      <IconButton icon={visible ? Eye : EyeOff} label={visible ? 'Hide' : 'Show'} onClick={toggleVisibility} />
      <IconButton icon={Trash2} label="Remove" className="hover:text-error" onClick={() => onRemove(id)} />
      <IconButton
        icon={GripVertical}
        label="Drag to reorder"
        className="w-5 cursor-grab opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
        onMouseDown={onGripPress}
        onKeyDown={onGripKey}
        onClick={select}
      />
    </li>
  )
}

function LayerRows({
  layers,
  ...actions
}: RowActions & { layers: readonly SpatialLayer[]; onRemove(id: string): void }) {
  const [dropTarget, setDropTarget] = useState<string | null>(null)

  const handleLayerDragStart = (press: MouseEvent, dragged: string) => {
    // A plain variable shared by the two callbacks of one drag. The state beside it only paints
    // the highlight; the callbacks belong to the render in which the drag began and would read an
    // old value from it.
    let target: string | null = null
    startDrag(press, {
      cursor: 'grabbing',
      onMove({ x, y }) {
        // Between rows or outside the list the last row stays the target, so letting go there
        // still drops the layer on the row passed last.
        target = layerIdAt(x, y) ?? target
        // The dragged row isn't highlighted, but it does become the target, so going back to it
        // and letting go cancels the move.
        setDropTarget(target === dragged ? null : target)
      },
      onEnd() {
        setDropTarget(null)
        moveLayer(dragged, target)
      },
    })
  }

  // In a list of a, b, c, ArrowDown on b moves it to the place of c. ArrowUp on a looks up index
  // -1, and any other key finds no entry; both give undefined, and nothing moves.
  return layers.map((layer, i) => (
    <LayerRow
      key={layer.id}
      layer={layer}
      isDropTarget={dropTarget === layer.id}
      onGripPress={(press) => handleLayerDragStart(press, layer.id)}
      onGripKey={({ key }) => moveLayer(layer.id, { ArrowUp: layers[i - 1], ArrowDown: layers[i + 1] }[key]?.id)}
      {...actions}
    />
  ))
}

/** The "Contents" button with its list: the first row is the lowest layer. */
export function ContentsList({ layers, onSymbology, onLabels }: RowActions & { layers: readonly SpatialLayer[] }) {
  const block = useRef<HTMLDivElement>(null)
  const [isOpen, setOpen] = useState(false)
  // The layer whose removal waits for an answer; null means that no question is open.
  const [askedId, setAskedId] = useState<string | null>(null)
  const askedCount = useStagedCount(askedId)
  // Dismissal is switched off while the question is open, so that a click in the dialog doesn't
  // count as one outside the list and close it.
  useDismiss(block, () => setOpen(false), isOpen && askedId === null)

  // Wraps a dialog's opener so that the list is closed first. The refresh isn't awaited: the
  // dialog opens at once, and the layer may change under it when the refresh ends.
  const openingDialog = (open: (layerId: string) => void) => (layerId: string) => {
    setOpen(false)
    // The column to style by may have been computed a moment ago.
    void refreshLayer(layerId)
    open(layerId)
  }
  // Only geometry edits staged under this id bring up the question. The removal then runs from the
  // dialog's onDiscarded, after the edits have been given up.
  const handleRemoveLayer = (id: string) => (spatial().pendingGeometryEdits[id] ? setAskedId(id) : removeFromMap(id))

  return (
    <div ref={block} className="contents">
      <Tooltip text="Contents">
        <Button
          variant="ghost"
          size="xs"
          aria-expanded={isOpen}
          className="aria-expanded:text-fg"
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronDown className={cn('@max-xl:hidden', isOpen && 'rotate-180')} />
          <Layers className="@xl:hidden" />
          <WideOnly>Contents</WideOnly> ({layers.length})
        </Button>
      </Tooltip>
      {isOpen && (
        <ul
          aria-label="Layers"
          className="floating absolute top-full right-1.5 z-30 mt-1 max-h-64 w-72 animate-appear overflow-y-auto p-1"
        >
          <LayerRows
            layers={layers}
            onSymbology={openingDialog(onSymbology)}
            onLabels={openingDialog(onLabels)}
            onRemove={handleRemoveLayer}
          />
        </ul>
      )}
      {askedId !== null && (
        <DiscardingQuestion
          title="Remove Layer"
          confirmLabel="OK"
          layerIds={[askedId]}
          onDiscarded={() => removeFromMap(askedId)}
          onClose={() => setAskedId(null)}
        >
          This layer has {askedCount} unsaved geometry edit(s). Removing it will discard them. Click OK to discard and
          remove, or Cancel to keep the layer (use Save first to persist edits).
        </DiscardingQuestion>
      )}
    </div>
  )
}
