/*
 * Lists the layers of a chart as folding rows, where each can be edited, hidden or removed and is
 * marked if it conflicts. The parent owns both the layer array and the id of the open layer, so at
 * most one row is open. Every edit builds a new array from the one passed in and hands it to
 * `onChange`; a row binds its own layer by index, and the settings inside bind single fields of
 * that layer. The aesthetic mappings are only read, to rate geoms, find conflicts and mark
 * overruled settings.
 */
import { ChevronDown, ChevronRight, Eye, EyeOff, Plus, Star, Trash2, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { IconButton } from '@/core/components/IconButton'
import { OptionButton } from '@/core/controls/ButtonGroup'
import { type Bound, fieldsOf } from '@/core/controls/bind'
import { Note, Section } from '@/core/controls/Section'
import type { ChartAes } from './aesthetics'
import { CustomizePanel } from './CustomizePanel'
import { GeomIcon } from './GeomIcon'
import {
  type AvailabilityLevel,
  GEOM_LABELS,
  GEOMS,
  type GeomType,
  geomAvailability,
  getConflictingLayerIds,
} from './geoms'
import { type ChartLayer, MAX_LAYERS, newLayer } from './model'
import type { Columns } from './var-types'

const CONFLICT =
  'This geom conflicts with the current aesthetic mappings. Count-stat geoms (bar, histogram, density) cannot be ' +
  'combined with a Y mapping or identity-stat geoms.'

type Mapped = { aes: ChartAes; columns: Columns }

type AccordionProps = Bound<readonly ChartLayer[]> &
  Mapped & { expandedId?: string; onExpand(id: string | undefined): void }

export function GeomLayerAccordion({ value: layers, onChange, aes, columns, expandedId, onExpand }: AccordionProps) {
  // Takes all layers, hidden ones included, since a conflict can lie between two of them as well
  // as with the Y mapping.
  const conflicting = getConflictingLayerIds(layers, aes.y)
  const isFull = layers.length >= MAX_LAYERS

  function add() {
    // Made first because its id is needed as well: the layer goes to the end of the array and is
    // then unfolded, which folds the one open before.
    const layer = newLayer()
    onChange([...layers, layer])
    onExpand(layer.id)
  }

  // `disabled:pointer-events-auto` lets the add button take the pointer while disabled, so that
  // its title can tell the limit.
  return (
    <Section title="Layers">
      {layers.map((layer, index) => {
        // `with` copies the array and leaves the old one alone, as React state requires. The copy
        // starts from this render's `layers`, so of two calls in one event the second lacks the
        // first one's change.
        const bound = { value: layer, onChange: (changed: ChartLayer) => onChange(layers.with(index, changed)) }
        const isExpanded = layer.id === expandedId
        // Keyed by id but numbered by position: with the first of three layers removed, the second
        // becomes Layer 1 and keeps its row. Removing the open layer leaves `expandedId` matching
        // no row, so all are folded.
        return (
          <LayerRow
            key={layer.id}
            {...bound}
            number={index + 1}
            conflicts={conflicting.has(layer.id)}
            onToggle={() => onExpand(isExpanded ? undefined : layer.id)}
            onRemove={layers.length > 1 ? () => onChange(layers.toSpliced(index, 1)) : undefined}
          >
            {isExpanded && <LayerSettings {...bound} aes={aes} columns={columns} />}
          </LayerRow>
        )
      })}
      <Button
        variant="outline"
        size="sm"
        className="disabled:pointer-events-auto"
        disabled={isFull}
        title={isFull ? `Maximum of ${MAX_LAYERS} layers reached` : `Add another geom layer (max ${MAX_LAYERS})`}
        onClick={add}
      >
        {!isFull && <Plus className="size-3.5" />}
        {isFull ? `Max layers reached (${MAX_LAYERS})` : 'Add Layer'}
      </Button>
    </Section>
  )
}

type LayerRowProps = Bound<ChartLayer> & {
  number: number
  conflicts: boolean
  onToggle(): void
  /** The only layer stays. */
  onRemove?(): void
  /** What the row shows while it is expanded. */
  children: ReactNode
}

function LayerRow({ value: layer, onChange, number, conflicts, onToggle, onRemove, children }: LayerRowProps) {
  // `children` is false for a folded row, so it also serves as the open flag for the arrow and
  // `aria-expanded`.
  const Chevron = children ? ChevronDown : ChevronRight
  return (
    <div className="divide-y rounded-md border">
      <div className="flex items-center pr-1">
        <button
          type="button"
          aria-expanded={Boolean(children)}
          className={cn(
            'flex h-8 min-w-0 flex-1 items-center gap-2 rounded-md px-2 font-medium',
            !layer.visible && 'opacity-50',
          )}
          onClick={onToggle}
        >
          <Chevron className="size-3.5 text-muted" />
          <GeomIcon geom={layer.geomType} small />
          <span className="truncate">
            Layer {number} — {GEOM_LABELS[layer.geomType]}
          </span>
        </button>
        {conflicts && (
          <span role="img" title={CONFLICT} aria-label={CONFLICT} className="p-1 text-warning">
            <TriangleAlert className="size-3.5" />
          </span>
        )}
        <IconButton
          icon={layer.visible ? Eye : EyeOff}
          label={layer.visible ? 'Hide layer' : 'Show layer'}
          onClick={() => onChange({ ...layer, visible: !layer.visible })}
        />
        <IconButton icon={Trash2} label="Remove layer" disabled={!onRemove} onClick={onRemove} />
      </div>
      {children}
    </div>
  )
}

function LayerSettings({ value: layer, onChange, aes, columns }: Bound<ChartLayer> & Mapped) {
  const field = fieldsOf(layer, onChange)
  const levels = geomAvailability(aes, columns)
  return (
    <div className="divide-y *:px-2">
      <Section title="Geom Type">
        <div className="grid grid-cols-5 gap-1">
          {GEOMS.map((geom) => (
            <GeomButton key={geom} geom={geom} level={levels[geom]} {...field('geomType')} />
          ))}
        </div>
        <Note>
          <RecommendedStar className="mr-1 inline align-baseline" />
          Recommended for current aesthetic mappings
        </Note>
      </Section>
      <CustomizePanel geom={layer.geomType} aes={aes} {...field('customize')} />
    </div>
  )
}

function RecommendedStar({ className }: { className: string }) {
  return <Star className={cn('size-2.5 fill-current text-warning', className)} />
}

/**
 * `geom` is what the button stands for, `value` what the layer has now. The selected button is
 * neither dimmed nor starred, whatever its level.
 */
function GeomButton({ geom, level, value, onChange }: Bound<GeomType> & { geom: GeomType; level: AvailabilityLevel }) {
  const selected = geom === value
  return (
    <OptionButton
      title={GEOM_LABELS[geom]}
      selected={selected}
      className={cn('relative h-13 gap-0.5 px-0 text-2xs tracking-tight', level === 'dim' && !selected && 'opacity-45')}
      onClick={() => onChange(geom)}
    >
      <GeomIcon geom={geom} />
      {GEOM_LABELS[geom]}
      {level === 'recommended' && !selected && <RecommendedStar className="absolute top-0.5 right-0.5" />}
    </OptionButton>
  )
}
