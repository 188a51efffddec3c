/*
 * Takes a dataset variable dropped onto one chart aesthetic and shows it with its type. While a
 * drag is over the slot, the type passed by the parent marks it as fitting or refused; on the
 * drop, the name in the drag data is looked up afresh and decides. The slot stores only the hover;
 * the mapped name lives with the parent.
 */
import { X } from 'lucide-react'
import { type DragEvent, useState } from 'react'
import { cn } from '@/core/components/cn'
import { Field } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import type { Bound } from '@/core/controls/bind'
import { AES_HINT, AES_LABELS, type AesSlot, isCompatible } from './aesthetics'
import { TypeBadge } from './TypeBadge'
import { type Columns, typeOfColumn, type VarType } from './var-types'

type AestheticSlotProps = Bound<string> & { slot: AesSlot; columns: Columns; draggedType?: VarType }

export function AestheticSlot({ slot, value, columns, draggedType, onChange }: AestheticSlotProps) {
  const [isHovered, setHovered] = useState(false)
  // The drag data can't be read before the drop, so the verdict during the hover rests on
  // `draggedType`.
  const refuses = isHovered && draggedType !== undefined && !isCompatible(slot, draggedType)
  const type = typeOfColumn(columns, value)

  function hover(event: DragEvent) {
    // Without this the browser refuses the drop.
    event.preventDefault()
    setHovered(true)
  }
  function leave({ currentTarget, relatedTarget }: DragEvent) {
    // Moving onto a child of the slot also fires a leave, so only a move to something outside, or
    // to nothing, ends the hover.
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setHovered(false)
  }
  function drop(event: DragEvent) {
    event.preventDefault()
    setHovered(false)
    const name = event.dataTransfer.getData('text/plain')
    const dropped = typeOfColumn(columns, name)
    // A name for which `typeOfColumn` finds no type is ignored.
    if (dropped && isCompatible(slot, dropped)) onChange(name)
  }
  // Bound to both mouse press and click: the keyboard sends only the click, and a second call sets
  // the same empty value.
  const clear = () => onChange('')

  return (
    <Field label={AES_LABELS[slot]} group>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard's way in is the variable's own button */}
      <span
        title={`Accepts: ${AES_HINT[slot]}`}
        className={cn(
          'flex h-6.5 min-w-0 flex-1 items-center gap-2 rounded-md border pl-2 transition-colors',
          value ? 'bg-canvas' : 'border-muted/35 border-dashed text-muted',
          isHovered && 'border-accent bg-pick text-accent',
          refuses && 'border-warning bg-warning/10 text-warning',
        )}
        onDragEnter={hover}
        onDragOver={hover}
        onDragLeave={leave}
        onDrop={drop}
      >
        {value ? (
          <>
            {type && <TypeBadge type={type} />}
            <span className="flex-1 truncate">{value}</span>
            <IconButton icon={X} label="Clear" onMouseDown={clear} onClick={clear} />
          </>
        ) : (
          <span className="truncate">{refuses ? `Needs ${AES_HINT[slot]}` : 'drop variable here'}</span>
        )}
      </span>
    </Field>
  )
}
