/*
 * Draws the legend entry of one layer: its name and, below it, a key picked by how the layer is
 * coloured. A raster goes by its symbology mode to stripes, a category list or a ramp. A vector
 * layer goes by its colour binding to a ramp or dots, and to a single swatch when nothing is
 * bound. `Ramp` and `Categories` serve both kinds of layer, and the legend settings are handed
 * down for font sizes and limits.
 */
import { type CSSProperties, memo } from 'react'
import { cn } from '@/core/components/cn'
import { cssGradient } from '@/core/controls/colors'
import type { LegendSettings } from '@/layers/decorations'
import { type DrawnFamily, drawnFamily } from '@/layers/families'
import type { ColorBinding, LayerSymbology, RasterLayerInfo } from '@/layers/styles'
import type { SpatialLayer } from '@/layers/types'
import { colorAt, paletteColors, RGB_STRIPES, rampColors, scaleColors } from '@/styling/colors'
import { drawnSymbology } from '@/styling/drawn-colors'
import { activeBand, rasterCategories } from '@/styling/raster-symbology'
import { shortNumber } from '@/styling/short-number'
import { type ColumnInfo, getColumnInfo } from '@/styling/symbology'

type WithSettings = { settings: LegendSettings }

/**
 * Cut to one line, with the full text in the tooltip unless the caller gives a longer one.
 */
function Note({ text, title = text }: { text: string; title?: string }) {
  return (
    <p className="truncate text-current/60" title={title}>
      {text}
    </p>
  )
}

type RampProps = WithSettings & { name?: string; colors: readonly string[]; min?: number; max?: number }

function Ramp({ name, colors, min, max, settings }: RampProps) {
  // The type check lets a bound of 0 through, which a plain truth test would drop. A missing bound
  // still leaves an empty span, so a lone maximum stays at the right end.
  const label = (value?: number) => <span>{typeof value === 'number' && shortNumber(value)}</span>
  return (
    <>
      {name && <Note text={name} />}
      <div className="h-[12px] rounded-xs" style={{ background: cssGradient(colors) }} />
      <div
        className="flex justify-between gap-3 text-current/75 tabular-nums"
        style={{ fontSize: settings.itemFontSize - 2 }}
      >
        {label(min)}
        {label(max)}
      </div>
    </>
  )
}

/**
 * `total` is for callers whose list may be shorter than the real number of categories; it defaults
 * to the length of the list.
 */
type CategoriesProps = {
  items: { label: string; color: string }[]
  total?: number
  limit: number
  columns?: number
  round?: boolean
}

/**
 * With 30 categories and a limit of 12, the first 12 are drawn, followed by "+ 18 more". That
 * number is `total` minus `limit`, so it is right only if `items` fills the limit whenever `total`
 * exceeds it.
 */
function Categories({ items, total = items.length, limit, columns = 1, round }: CategoriesProps) {
  return (
    <>
      <div className={cn('grid gap-x-3 gap-y-0.5', columns === 2 ? 'grid-cols-2' : 'grid-cols-1')}>
        {items.slice(0, limit).map(({ label, color }, i) => (
          <div key={i} className="flex items-center gap-1.5">
            <i
              className={cn('size-[10px] flex-none', round ? 'rounded-full' : 'rounded-xs')}
              style={{ background: color }}
            />
            <span className="truncate text-current/85" title={label}>
              {label}
            </span>
          </div>
        ))}
      </div>
      {total > limit && <Note text={`+ ${total - limit} more`} />}
    </>
  )
}

/**
 * The record must have an entry for each drawn family, so a family added to the type fails to
 * compile until it has a swatch. Sizes are capped to keep thick lines and large points from
 * stretching the legend row.
 */
const SWATCHES: Record<DrawnFamily, (sym: LayerSymbology) => CSSProperties> = {
  // The opacity covers border and fill together, so it is raised by 0.4 to keep faint polygons
  // visible: 0.2 becomes 0.6, and from 0.6 upwards it stays at 1.
  polygon: ({ borderWidth, borderColor, fillOpacity }) => ({
    width: 20,
    height: 20,
    borderRadius: 3,
    border: `${Math.min(borderWidth, 2)}px solid ${borderColor}`,
    opacity: Math.min(1, fillOpacity + 0.4),
  }),
  // Width is held between 2 and 4 pixels: a line of 0.5 is drawn as 2, one of 10 as 4.
  line: ({ lineWidth }) => ({ width: 20, height: Math.max(2, Math.min(lineWidth, 4)), borderRadius: 1 }),
  point: ({ pointSize, borderColor }) => {
    // The size is taken as a radius, so 5 gives a dot 10 wide, and 7 or more stops at 14.
    const diameter = Math.min(2 * pointSize, 14)
    return { width: diameter, height: diameter, borderRadius: '50%', border: `1px solid ${borderColor}` }
  },
}

type BindingProps = WithSettings & { binding: ColorBinding; info: ColumnInfo }

function NumericRamp({ binding, info, settings }: BindingProps) {
  // For a column that isn't numeric this is `false`, and spreading `false` adds no props. The ramp
  // then appears without numbers at its ends.
  const range = info.type === 'numeric' && { min: info.min, max: info.max }
  return <Ramp name={binding.column} colors={scaleColors(binding.scale)} settings={settings} {...range} />
}

function CategoricalDots({ binding, info, settings }: BindingProps) {
  const palette = paletteColors(binding.scale)
  // A column that doesn't turn out categorical leaves an empty list and a count of 0, so only the
  // column name is shown.
  const { categories, count } = info.type === 'categorical' ? info : { categories: [], count: 0 }
  // The colour goes by the place in the full list, before the limit cuts it, so changing the limit
  // never recolours an entry.
  const items = categories.map((label, i) => ({ label, color: colorAt(palette, i) }))
  return (
    <>
      <Note text={binding.column} />
      <Categories items={items} total={count} limit={settings.maxCategories} columns={settings.catColumns} round />
    </>
  )
}

function FixedSwatch({ family, sym }: { family: DrawnFamily; sym: LayerSymbology }) {
  return (
    <div className="flex items-center gap-2">
      <i className="flex-none" style={{ background: sym.fillColor, ...SWATCHES[family](sym) }} />
      <Note text="Fixed color" />
    </div>
  )
}

function VectorLegend({ layer, settings }: WithSettings & { layer: SpatialLayer }) {
  const sym = drawnSymbology(layer)
  // One key per layer: when fill and border are both bound, the fill wins and the border binding
  // isn't shown.
  const binding = sym.fillColorBinding ?? sym.borderColorBinding
  if (!binding) return <FixedSwatch family={drawnFamily(layer.geometryType)} sym={sym} />
  const Key = binding.type === 'numeric' ? NumericRamp : CategoricalDots
  // Range and categories are worked out from the features the layer holds at this moment.
  return <Key binding={binding} info={getColumnInfo(layer.geojson.features, binding.column)} settings={settings} />
}

function RasterLegend({ raster, settings }: WithSettings & { raster: RasterLayerInfo }) {
  const { symbology, meta, stretchRange } = raster
  if (symbology.mode === 'rgb') {
    // Band numbers count from 1 and the array from 0, so band 3 reads entry 2. A band without an
    // entry is called "band 3".
    const names = symbology.bands.map((band) => meta.bands[band - 1]?.name ?? `band ${band}`)
    return (
      <div className="flex items-center gap-2">
        <span className="flex flex-none overflow-hidden rounded-xs">
          {RGB_STRIPES.map((color) => (
            <i key={color} className="h-[14px] w-[8px]" style={{ background: color }} />
          ))}
        </span>
        <Note text={`RGB (${names.join(', ')})`} title={names.map((name, i) => `${'RGB'[i]}: ${name}`).join(' · ')} />
      </div>
    )
  }
  // Classes with a label sort as 0 and those without as 1. The sort is stable, so each group keeps
  // its order, and `toSorted` works on a copy.
  if (symbology.mode === 'categorical') {
    // A file may hold 256 classes, most of them without a name.
    const namedFirst = rasterCategories(raster).toSorted((a, b) => Number(!a.label) - Number(!b.label))
    // An empty label falls back to the class value, hence `||` and not `??`.
    const items = namedFirst.map(({ label, value, color }) => ({ label: label || String(value), color }))
    return <Categories items={items} limit={settings.maxCategories} />
  }
  const band = activeBand(raster)
  // The ends of the stretch come first, as they are what the ramp is spread over. Each end falls
  // back to the band's own value separately, and `??` keeps a stretch end of 0.
  const range = { min: stretchRange.lo[0] ?? band?.min, max: stretchRange.hi[0] ?? band?.max }
  return (
    <Ramp name={band?.name} colors={rampColors(symbology.ramp, symbology.invertRamp)} settings={settings} {...range} />
  )
}

/**
 * Through `memo`, an entry is drawn again only when its layer or the settings are a different
 * object. Other store updates thus don't go through the layer's features again.
 */
export const LegendEntry = memo(function LegendEntry({ layer, settings }: WithSettings & { layer: SpatialLayer }) {
  return (
    <li className="flex flex-col gap-1" style={{ fontSize: settings.itemFontSize - 1 }}>
      <h4 className="truncate font-medium" title={layer.name} style={{ fontSize: settings.itemFontSize }}>
        {layer.name}
      </h4>
      {layer.raster ? (
        <RasterLegend raster={layer.raster} settings={settings} />
      ) : (
        <VectorLegend layer={layer} settings={settings} />
      )}
    </li>
  )
})
