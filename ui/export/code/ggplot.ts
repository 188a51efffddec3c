/*
 * Assembles the ggplot2 script from the parts that the neighbouring modules write. The layers are
 * settled first, and the tiles, the libraries and the plot all follow from that one list. The plot
 * is then extended step by step with manual scales, titles and theme, and ends either as a plotly
 * widget or as a static map that may be saved.
 */
import { rStr } from '@/core/r/code'
import { basemapFetch, deviceFile, mapScript, saveArguments, saveMessage, trueScalebar } from './fragments'
import { northArrow, scalebar, theme, titles } from './ggplot-annotations'
import { layerComponents } from './ggplot-layers'
import { freeName, isRaster, scriptLayers } from './layers'
import { type MapCodeParams, type MapExportOptions, mapBox } from './params'
import { forPlotly } from './plotly'
import { boxEdges, call, chain, indent, libraries, named, script, spaced, WGS84 } from './r-text'

/**
 * Without a box the limits, `crs` and `expand` all drop out together; if graticules are off too,
 * no `coord_sf` is written.
 */
function coordinates(params: MapCodeParams) {
  const box = mapBox(params)
  const [west, south, east, north] = box ? boxEdges(box) : []
  const args = named({
    xlim: box && `c(${west}, ${east})`,
    ylim: box && `c(${south}, ${north})`,
    // The limits are degrees, whatever the layers are in.
    crs: box && WGS84,
    expand: box && 'FALSE',
    datum: params.annotations.showGraticulesGgplot && WGS84,
  })
  return args.length > 0 && call('coord_sf', args)
}

function save(plot: string, options: MapExportOptions, bgColor: string): string {
  // The default theme has no ground, which a JPG shows as black.
  const args = named({ filename: deviceFile(options.path), plot, ...saveArguments(options), bg: rStr(bgColor) })
  return `${call('ggplot2::ggsave', args)}\n${saveMessage(options.path)}`
}

/** The map as a script for ggplot2; the interactive one is the same plot, handed to plotly. */
export function generateGgplotCode(params: MapCodeParams): string {
  const { activeView, exportOpts, annotations: a } = params
  const all = scriptLayers(params)
  const { layers, notes } = activeView ? forPlotly(all) : { layers: all, notes: [] }
  const tiles = basemapFetch(params, layers)
  const { links, opensScales, manualScales } = layerComponents(layers, params)
  // Every later step reassigns this variable, so it must not be the name of a layer's object.
  const p = freeName('p', params)
  const add = (component: string | false) => component && `${p} <- ${p} +\n${component}`

  // ggplot2 draws in the order of the chain, so the tiles come first to lie beneath the layers.
  const plot = chain([
    tiles && `geom_spatraster_rgb(data = ${tiles.variable})`,
    ...links,
    ...spaced([!activeView && northArrow(a), !activeView && trueScalebar(params, scalebar(a)), coordinates(params)]),
    `theme_${a.ggplotTheme}()`,
  ])
  const steps = [
    libraries([
      'ggplot2',
      'sf',
      ...(tiles ? ['maptiles', 'tidyterra'] : []),
      ...(layers.some(isRaster) ? ['terra', 'tidyterra'] : []),
      opensScales && 'ggnewscale',
      (a.showNorthArrowExport || a.showScalebarGgplot) && 'ggspatial',
      a.ggplotLegendPos !== 'none' && a.ggplotLegendBgAlpha < 1 && 'scales',
      activeView && 'plotly',
    ]),
    tiles?.code,
    `${p} <- ggplot() +\n${plot}`,
    ...manualScales.map((scale) => add(indent(scale))),
    add(titles(a)),
    add(theme(a)),
  ]
  // Export options have no effect here, and the notes on what plotly can't show stand directly
  // above its call.
  if (activeView) return script([...steps, [...notes, `plotly::ggplotly(${p})`].join('\n')])
  return mapScript(steps, p, exportOpts && save(p, exportOpts, a.bgColor))
}
