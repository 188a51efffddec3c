/*
 * Shows what was found under the last click in a popup at that place, one target at a time. The
 * identify store holds the targets and the index of the current one, and the arrow buttons only
 * change that index. `useIdentifyPane` turns the current state into a pane, which is either a
 * status or a list of fields, and `PaneBody` draws it.
 */
import { ChevronLeft, ChevronRight, X } from 'lucide-react'
import { cn } from '@/core/components/cn'
import { ErrorLine } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { TypeIcon } from '@/core/components/TypeIcon'
import { useIdentifyStore } from '@/layers/identify-store'
import { dismissIdentify } from '../view/gestures'
import { type IdentifyField, type IdentifyPane, useIdentifyPane } from './identify-pane'
import { MapPopup } from './MapPopup'

/** Numbers, dates and times: what reads wrongly when a line ends inside it. */
const UNBREAKABLE = /^[-+.,:\de]{1,25}$/i

/**
 * A value such as -12.5e3 keeps its full width and the name is cut instead, whereas "12 km" may
 * wrap. Both null and the text "NA" appear as `missing`, in italics, so a text column holding the
 * letters NA looks the same as a missing value.
 */
function FieldRow({ field: { name, type, value }, missing }: { field: IdentifyField; missing: string }) {
  return (
    <div className="flex items-start gap-3 py-px">
      <dt className="flex min-w-0 gap-1.5 text-muted">
        <TypeIcon kind="column" rType={type} />
        <span className="truncate" title={`${name} (${type})`}>
          {name}
        </span>
      </dt>
      <dd
        className={cn(
          'flex-1 select-text text-right tabular-nums',
          UNBREAKABLE.test(value ?? '') ? 'min-w-max' : 'wrap-anywhere min-w-1/2',
        )}
      >
        {value === null || value === 'NA' ? <i className="text-muted">{missing}</i> : value}
      </dd>
    </div>
  )
}

/**
 * The checks on `kind` come first, since only the pane that is left after them has `fields`.
 */
function PaneBody({ pane, missing }: { pane: IdentifyPane; missing: string }) {
  if (pane.kind === 'loading') return <p className="text-muted">Loading…</p>
  if (pane.kind === 'gone') return <p className="text-muted">Layer no longer available.</p>
  if (pane.kind === 'error') return <ErrorLine>{pane.text}</ErrorLine>
  if (pane.fields.length === 0) return <p className="text-muted">No attributes.</p>
  return (
    <dl>
      {pane.fields.map((field, i) => (
        <FieldRow key={i} field={field} missing={missing} />
      ))}
    </dl>
  )
}

/** What lies under the last click: one page per feature and raster. */
export function IdentifyPopup() {
  const { identify, setIdentifyIndex } = useIdentifyStore()
  // Called before the early return, as hooks must run on each render, so it also receives an empty
  // identify state.
  const pane = useIdentifyPane(identify)
  // An index outside the list gives undefined here, and the popup then stays closed.
  const target = identify?.targets[identify.index]
  if (!identify || !target) return null

  const { index, targets, anchor } = identify
  const isRaster = target.kind === 'raster'
  // Escape closes the popup. The result tells the caller whether the key was used here, and is
  // false for any other key.
  const onKey = ({ key }: KeyboardEvent) => {
    if (key === 'Escape') dismissIdentify()
    return key === 'Escape'
  }
  // The index counts from 0 and the text from 1. The buttons are disabled at either end, which
  // keeps the index within the list; with a single target both are.
  return (
    <MapPopup label="Identify" anchor={anchor} onKey={onKey} className="w-60">
      <header className="flex flex-none items-center gap-0.5 border-b p-1.5">
        <IconButton
          icon={ChevronLeft}
          label="Previous layer"
          disabled={index === 0}
          onClick={() => setIdentifyIndex(index - 1)}
        />
        <div className="min-w-0 flex-1 text-center">
          <p className="text-2xs text-muted">
            Layer {index + 1} of {targets.length}
          </p>
          <h3 className="truncate font-semibold" title={target.layerName}>
            {target.layerName}
            {isRaster && ' (raster)'}
          </h3>
        </div>
        <IconButton
          icon={ChevronRight}
          label="Next layer"
          disabled={index === targets.length - 1}
          onClick={() => setIdentifyIndex(index + 1)}
        />
        <IconButton icon={X} label="Close" onClick={dismissIdentify} />
      </header>
      <div className="max-h-72 overflow-y-auto px-2.5 py-2 text-2xs">
        <PaneBody pane={pane} missing={isRaster ? 'no data' : 'NA'} />
      </div>
    </MapPopup>
  )
}
