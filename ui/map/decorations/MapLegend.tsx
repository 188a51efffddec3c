/*
 * Draws the legend box over the map, with one entry for each visible layer in store order, and
 * nothing when no layer is visible. Box and text colours are derived from the legend settings
 * here, while `LegendEntry` draws the key of each layer.
 */
import { isCompleteColor } from '@/core/controls/colors'
import { type LegendSettings, overlayStyle } from '@/layers/decorations'
import { useSpatialStore } from '@/layers/spatial-store'
import { hexChannels, hexWithOpacity } from '@/styling/colors'
import { LegendEntry } from './LegendEntry'

/** The box has a ground of its own, so the theme's text colour is right only where that ground lets the map through. */
function inkOn({ bgColor, bgOpacity }: LegendSettings): string | undefined {
  // Undefined leaves the text colour inherited.
  if (!isCompleteColor(bgColor) || bgOpacity < 0.5) return undefined
  const [red, green, blue] = hexChannels(bgColor)
  // The weights follow how bright the eye sees each channel and add up to 1. Channels of 128 each
  // give 128, which is below 140, so the text is light.
  return 0.299 * red + 0.587 * green + 0.114 * blue > 140 ? '#1f2328' : '#e6edf3'
}

export function MapLegend() {
  // The filter stays outside the selector, which would otherwise return a new array each time and
  // look changed on every store update.
  const layers = useSpatialStore((spatial) => spatial.layers).filter((layer) => layer.visible)
  const settings = useSpatialStore((spatial) => spatial.legendSettings)
  if (layers.length === 0) return null

  const { bgColor, bgOpacity, showBorder, borderWidth, borderColor, borderRadius, maxWidth, maxHeight } = settings
  const border = showBorder ? `${borderWidth}px solid ${borderColor}` : undefined
  // A colour that is still being typed gives no background until it is complete.
  const background = isCompleteColor(bgColor) ? hexWithOpacity(bgColor, bgOpacity) : undefined
  // In a low map the entries scroll sooner, or the title would be cut off.
  const placement = { ...overlayStyle(settings), maxHeight: `calc(100% - ${settings.offsetY}px - 0.5rem)` }
  // Two height limits work together: the list has the one from the settings, the box the one from
  // the map's height. The smaller takes effect, and the list scrolls while the title keeps its
  // place.
  return (
    <section
      aria-label="Legend"
      data-export-whole
      className="flex min-w-32 flex-col overflow-hidden leading-snug"
      style={{ ...placement, maxWidth, background, border, borderRadius, color: inkOn(settings) }}
    >
      {settings.showTitle && (
        <h3
          className="flex-none truncate px-2.5 py-1.5 font-semibold text-current/60 uppercase tracking-wide"
          style={{ fontSize: settings.titleSize, borderBottom: border ?? '1px solid rgba(255,255,255,0.08)' }}
        >
          {settings.title}
        </h3>
      )}
      <ul className="flex flex-col gap-[12px] overflow-y-auto px-2.5 py-2" style={{ maxHeight }}>
        {layers.map((layer) => (
          <LegendEntry key={layer.id} layer={layer} settings={settings} />
        ))}
      </ul>
    </section>
  )
}
