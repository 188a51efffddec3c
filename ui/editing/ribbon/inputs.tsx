/*
 * Text fields for exact values while drawing: one places a vertex from typed coordinates, the
 * other sets the offset distance. The first keeps its text locally until Enter, the second writes
 * to the store on each change.
 */
import { useState } from 'react'
import { Input } from '@/core/components/fields'
import { parseCadInput } from '../geometry/cad-input'
import { activePathOf } from '../geometry/drawing'
import { activeSession, editStore } from '../store'

const CAD_TITLE =
  "Precise vertex entry — absolute 'lng, lat' or 'd<meters> a<degrees from north>' from the last vertex; Enter places the vertex"

export function CadInput() {
  const [{ text, invalid }, setEntry] = useState({ text: '', invalid: false })

  function placeVertex() {
    const session = activeSession()
    if (!session) return
    // The last vertex is the base for relative entries such as "d100 a45"; on an empty path it is
    // null. Text that can't be parsed stays in the field, marked invalid until the next keystroke,
    // so it can be corrected.
    const result = parseCadInput(text, activePathOf(session).vertices.at(-1) ?? null)
    if (result) editStore().addVertex(...result.position)
    setEntry(result ? { text: '', invalid: false } : { text, invalid: true })
  }

  return (
    <Input
      value={text}
      placeholder="lng,lat · d100 a45"
      title={CAD_TITLE}
      aria-invalid={invalid}
      className="h-6 w-32 min-w-28 px-1.5"
      onChange={(event) => setEntry({ text: event.target.value, invalid: false })}
      onKeyDown={(event) => event.key === 'Enter' && placeVertex()}
    />
  )
}

/**
 * The store's distance is read as the starting value only. An empty field counts as 0.
 */
export function OffsetInput() {
  return (
    <span className="flex flex-none items-center gap-1 text-muted">
      {/* Not bound to the store, where the minus sign of a negative distance would be read as 0 and vanish. */}
      <Input
        type="number"
        step={1}
        defaultValue={editStore().offsetDistance}
        title="Perpendicular offset distance in meters (negative = other side)"
        className="h-6 w-18 px-1.5"
        onChange={(event) => editStore().setOffsetDistance(Number(event.target.value) || 0)}
      />
      m
    </span>
  )
}
