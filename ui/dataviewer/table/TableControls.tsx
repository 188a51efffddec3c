/*
 * Draws the buttons above the table for selecting rows, filtering to them, zooming the map and
 * adding a feature. It holds no table state of its own: the selection and map links come in as
 * props and the buttons call their methods, with only the query dialog's open flag kept here.
 * Which buttons appear depends on whether rows are selected, whether the table has a map layer and
 * whether it has a geometry column.
 */
import { Funnel, ListFilter, LocateFixed, Maximize, MousePointer2, Plus, X } from 'lucide-react'
import { useState } from 'react'
import { type Column, isGeomColumn } from '@/core/column-types'
import { Button } from '@/core/components/Button'
import { IconButton } from '@/core/components/IconButton'
import { Tooltip } from '@/core/components/Tooltip'
import { SelectionQueryDialog } from '@/toolbox/SelectionQueryDialog'
import type { ViewedObject } from '../viewed-object'
import type { MapLinks } from './use-map-links'
import type { RowSelectionControls } from './use-row-selection'

type Props = { object: ViewedObject; columns: readonly Column[]; selection: RowSelectionControls; map: MapLinks }

export function TableControls({ object, columns, selection, map }: Props) {
  const [querying, setQuerying] = useState(false)
  // Decides three things: whether the count with its clear button shows, whether the filter button
  // shows, and whether zooming to rows is enabled.
  const hasSelection = selection.rows.length > 0
  // The first geometry column in the sheet's order is the one a new feature is drawn into, even
  // when there are several. Without one it is undefined and the "Add Feature" button is left out.
  const geometry = columns.find(({ type }) => isGeomColumn(type))
  // The zoom button stays visible but disabled without a selection, so its label has to say what
  // is needed first. The button also keeps its pointer events when disabled, so that hovering over
  // it can still bring up the label.
  const zoomLabel = hasSelection ? 'Zoom to selected rows' : 'Zoom to selected rows (select rows first)'

  return (
    <>
      {hasSelection && (
        <span className="mr-1 ml-2 flex h-5 flex-none items-center rounded bg-pick pl-1.5 text-accent tabular-nums">
          {selection.rows.length} selected
          <IconButton
            icon={X}
            label="Clear selection"
            className="size-5"
            iconClassName="size-3"
            onClick={selection.clear}
          />
        </span>
      )}
      <IconButton
        icon={MousePointer2}
        label={selection.selecting ? 'Row selection active — click to deactivate' : 'Select rows'}
        active={selection.selecting}
        onClick={selection.toggleSelecting}
      />
      <IconButton icon={Funnel} label="Select by query" onClick={() => setQuerying(true)} />
      {hasSelection && (
        <IconButton
          icon={ListFilter}
          label={selection.filtered ? 'Show all rows' : 'Show only selected'}
          active={selection.filtered}
          onClick={selection.toggleOnlySelected}
        />
      )}
      {map.hasLayer && (
        <>
          <IconButton
            icon={LocateFixed}
            label={zoomLabel}
            disabled={!hasSelection}
            className="disabled:pointer-events-auto"
            onClick={() => map.zoomToRows(selection.rows)}
          />
          <IconButton icon={Maximize} label="Zoom to layer extent" onClick={map.zoomToLayerExtent} />
        </>
      )}
      {geometry && (
        <Tooltip text="Add a new row and draw its geometry in the spatial editor">
          <Button variant="ghost" size="xs" onClick={(event) => map.handleAddFeature(event, geometry)}>
            <Plus />
            <span className="@max-md:sr-only">Add Feature</span>
          </Button>
        </Tooltip>
      )}
      <SelectionQueryDialog
        open={querying}
        onClose={() => setQuerying(false)}
        accessPath={object.accessPath}
        envName={object.envName}
        cls={object.cls}
      />
    </>
  )
}
