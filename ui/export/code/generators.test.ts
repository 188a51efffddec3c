/*
 * Pins the R text that the tmap and ggplot2 generators write, without running any R. Each
 * generator has one test that compares a complete script and a table of maps whose scripts must
 * contain some fragments and lack others. A test map passes through paramsOf into a generator, and
 * the resulting string is all that is examined. The last tests cover helpers by themselves: number
 * formatting, fitting a box to the globe, and the match between basemaps and tile providers.
 */
import { describe, expect, test } from 'vitest'
import type { Bbox } from '@/core/r/protocol'
import { EMPTY_FEATURE_COLLECTION } from '@/layers/types'
import { pointFeatures } from '@/map/test-layers'
import { BASEMAPS_BY_ID } from '@/styling/basemaps'
import { generateGgplotCode } from './ggplot'
import { onGlobe } from './params'
import { BASEMAP_PROVIDERS } from './providers'
import { rNum } from './r-text'
import { by, labelled, paramsOf, raster, type TestMap, vector } from './test-maps'
import { generateTmapCode } from './tmap'

/**
 * The box expected where a test map sets none of its own. An interactive tmap map is expected to
 * use it even though that row passes an adjustedBbox of 0 to 9.
 */
const BOX = 'sf::st_bbox(c(xmin = 7, ymin = 46, xmax = 8, ymax = 47), crs = sf::st_crs(4326))'
/**
 * The quotes in the path make every R string built from it need escaping. `as const` keeps the
 * unit as the literal 'in' instead of widening it to string.
 */
const PDF = { path: 'out/a "b".pdf', width: 8, height: 6, units: 'in', dpi: 150 } as const

const tmap = (map: TestMap) => generateTmapCode(paramsOf(map))
const ggplot = (map: TestMap) => generateGgplotCode(paramsOf(map))

// The comparison is exact, so a changed blank or line break fails it. Inside the template literal
// `\\"` stands for a backslash and a quote, which is how R must receive the quotes of the path.
test('a tmap script, line by line', () => {
  // The hidden layer must leave no trace in the script, though its name still counts when
  // variables are named.
  const layers = [vector('parks'), vector('hidden', 'POINT', {}, { visible: false })]
  expect(tmap({ layers, basemapId: 'carto-positron', tileZoom: 9, exportOpts: PDF })).toBe(`local({
  library(tmap)
  library(maptiles)

  tmap_mode("plot")

  # Fetch CARTO Positron basemap tiles
  bg <- get_tiles(
    x        = ${BOX},
    provider = "CartoDB.Positron",
    zoom     = 9,
    cachedir = tempdir()
  )

  tm <-
    tm_shape(bg,
      bbox = ${BOX}) + tm_rgb() +
    tm_shape(parks,
      bbox = ${BOX}) +
    tm_polygons(
      fill       = "#ff0000",
      fill_alpha = 1,
      col        = "#ff0000",
      lwd        = 1.5
    ) +
    tm_layout(frame = FALSE)

  print(tm)

  tmap_save(tm,
    filename = "out/a \\"b\\".pdf",
    width    = 8,
    height   = 6,
    units    = "in",
    dpi      = 150,
    device   = grDevices::cairo_pdf
  )
  if (file.access("out/a \\"b\\".pdf", 2) != 0) stop("Could not write ", "out/a \\"b\\".pdf")
  cat("Saved to: ", "out/a \\"b\\".pdf", "\\n", sep = "")
})`)
})

// Without export options the script is expected to end in a bare `p`, with no `local` around it
// and nothing saved.
test('a ggplot2 script, line by line', () => {
  // The two layers take different routes: lakes has one colour and is mapped by its name through a
  // manual scale, while roads is mapped by a column and gets a legend title from `labs`.
  const layers = [vector('lakes'), vector('roads', 'LINESTRING', by('n', 'numeric'))]
  // The blanks around the title are there to be trimmed: ' Lakes ' has to come out as "Lakes".
  expect(ggplot({ layers, annotations: { showTitle: true, titleText: ' Lakes ' } })).toBe(`library(ggplot2)
library(sf)

p <- ggplot() +
  geom_sf(
    data      = lakes,
    aes(fill = "lakes"),
    color     = "#ff0000",
    linewidth = 1.5,
    alpha     = 1
  ) +

  geom_sf(
    data      = roads,
    aes(color = as.numeric(n)),
    linewidth = 2,
    linetype  = "solid",
    alpha     = 1
  ) +
  labs(color = "n") +

  coord_sf(
    xlim   = c(7, 8),
    ylim   = c(46, 47),
    crs    = sf::st_crs(4326),
    expand = FALSE
  ) +

  theme_void()

p <- p +
  scale_fill_manual(
    values = c(
      "lakes" = "#ff0000"
    )
  )

p <- p +
labs(
  title    = "Lakes"
)

p <- p +
theme(
  plot.title    = element_text(size = 16, face = "bold", hjust = 0.5, color = "#000000"),
  legend.title = element_text(size = 11, colour = "#000000"),
  legend.text  = element_text(size = 9, colour = "#000000"),
  legend.background = element_rect(fill = "#ffffff", color = NA)
)

p`)
})

const source = { handle: 'h', name: 'roads', geometryColumn: 'geom', pkColumn: 'id', crs: null }
/**
 * The collection is empty, as the features stay in the database. Whether there is anything to draw
 * must therefore come from `facts.isEmpty`, and the environment in the facts takes precedence over
 * the layer's own.
 */
const DATABASE = vector(
  'roads',
  'LINESTRING',
  {},
  { envName: '', tileSource: source, geojson: EMPTY_FEATURE_COLLECTION },
)
/**
 * A cross has no fill, so a column bound to its colour must reach the stroke in both dialects.
 */
const CROSSES = vector('x', 'POINT', { pointShape: 'cross', ...by('kind', 'categorical') })
const ONE = [vector('a')]
/**
 * 51 features with the distinct kinds k0 to k50, one more than the 50 classes that a legend may
 * list.
 */
const MANY_KINDS = pointFeatures(
  Array.from({ length: 51 }, (_, i) => i),
  (i) => ({ kind: `k${i}` }),
)

/**
 * Leaving out `lacks` means that no fragment is forbidden.
 */
type Row = [what: string, map: TestMap, has: string[], lacks?: string[]]

/**
 * Registers one test for each row, named by the row's first element, so it has to be called while
 * `describe` collects its tests and not from inside a test.
 */
function check(generate: (map: TestMap) => string, rows: Row[]) {
  test.each(rows)('%s', (...[, map, has, lacks = []]) => {
    const code = generate(map)
    // This is a plain substring match: line breaks and indentation inside a fragment count, but
    // the order of the fragments among themselves is not checked.
    for (const text of has) expect(code).toContain(text)
    // A short fragment forbids a lot: 'fill' rules out the argument, its legend and its alpha at
    // once.
    for (const text of lacks) expect(code).not.toContain(text)
  })
}

// In the row on variables, `tm` is taken by a hidden layer and `tm_2` by an environment, so the
// plot becomes `tm_3`. The layer `bgs` doesn't block `bg`, as whole names are compared.
describe('tmap', () => {
  // The database row fixes the nesting: the features are read first, then converted to sf, given a
  // CRS, and only then freed of curves. Its box is rounded to three decimals, so -1.23456 becomes
  // -1.235 and 51.99999 becomes 52.
  check(tmap, [
    [
      'a database layer is read in the box, and made drawable from the inside out',
      {
        layers: [DATABASE],
        adjustedBbox: [-1.23456, 50.1, 2, 51.99999],
        facts: { roads: { class: 'geos_geometry', hasCrs: false, hasCurves: true, envName: 'e' } },
      },
      [
        'tervik_linearize(sf::st_set_crs(sf::st_as_sf(tvik_materialize(e$roads, bbox = c(-1.235, 50.1, 2, 52))), 4326))',
      ],
    ],
    [
      'a database layer without features in the box leaves nothing to draw',
      {
        layers: [DATABASE],
        basemapId: 'osm-topo',
        facts: { roads: { class: 'sf', hasCrs: true, hasCurves: false, isEmpty: true } },
      },
      ['# roads has no features to draw\n# No visible layers\ntm <- tm_basemap(NULL)\n\ntm'],
      ['maptiles'],
    ],
    [
      'variables avoid hidden layers and environments too',
      {
        layers: [
          vector('tm', 'POINT', {}, { visible: false }),
          vector('a', 'POINT', {}, { envName: 'tm_2' }),
          vector('bgs'),
        ],
        basemapId: 'gone',
      },
      ['tm_3 <-', 'bg <- get_tiles', '"CartoDB.DarkMatter"'],
    ],
    [
      'an interactive map keeps the view, and has a basemap only if asked',
      { layers: ONE, activeView: true, adjustedBbox: [0, 0, 9, 9] },
      ['tm <-\n  tm_basemap("") +\n  tm_shape(a) +', `tm_view(\n    bbox = ${BOX}\n  )`],
      ['tmap_options', 'tm_layout'],
    ],
    [
      "the first layer's projection tears no other apart on a web map",
      { layers: [vector('a'), vector('b')], activeView: true },
      ['tm_shape(a,\n    crs = 3857) +', 'tm_shape(b) +'],
      [],
    ],
    [
      'a map of the globe has no scale bar, and a column of many classes no legend',
      {
        layers: [vector('a', 'POLYGON', by('kind', 'categorical'), { geojson: MANY_KINDS })],
        viewBbox: [-100, -20, 100, 20],
        annotations: { showScalebar: true, showLegendExport: true },
      },
      ['  ) +\n\n  # No scale bar', 'fill.legend = tm_legend(show = FALSE)'],
      ['tm_scalebar'],
    ],
    [
      'crosses are coloured like lines',
      { layers: [CROSSES] },
      ['col       = "kind"', 'col.legend = tm_legend(show = FALSE)'],
      ['fill'],
    ],
    [
      'sizes',
      {
        layers: [vector('a', 'POINT', {}, labelled('{kind}'))],
        annotations: { showTitle: true, titleAlign: 'right', showSubtitle: true, baseFontSize: 18, outerMarginTop: 5 },
      },
      [
        'size       = 0.5,',
        'size      = 0.857,',
        'size     = 1.333,',
        'tm_pos_out("center", "top", pos.h = "right", align.h = "right")',
        'scale           = 1.5',
        'outer.margins   = c(0, 0, 0.05, 0),',
      ],
    ],
    [
      'layers of one colour share two legends',
      {
        layers: [vector('a'), vector('b', 'LINESTRING'), vector('a', 'POINT')],
        annotations: { showLegendExport: true },
      },
      ['labels      = c("a", "a (2)")', 'lwd         = c(2),\n    labels      = c("b")'],
    ],
    [
      'breaks that are no numbers',
      { layers: ONE, annotations: { showScalebar: true, scalebarBreaks: '0, x,,50' } },
      ['breaks      = c(0, 50),'],
    ],
    [
      'a stretch that R resolved',
      {
        layers: [
          raster(
            'r',
            { mode: 'rgb', bands: [3, 2, 1], stretch: { type: 'stddev', pLow: 2, pHigh: 98, nStd: 2 } },
            { stretchRange: { lo: [10, 20], hi: [200, 180] } },
          ),
        ],
      },
      ['terra::stretch(r[[c(3, 2, 1)]], smin = 10, smax = 200)'],
    ],
  ])
})

describe('ggplot2', () => {
  // Layers a and c are bound to columns and b is not. The first needs no new scale, c has to open
  // one, and b takes its colour as a constant outside `aes`, so no manual scale appears. The blank
  // in 'full name' forces backticks.
  const bound = [
    vector('a', 'POLYGON', by('kind', 'categorical')),
    vector('b'),
    vector('c', 'POINT', by('full name', 'categorical')),
  ]
  // In the row with three rasters, only the topmost, high, is drawn, and it takes the fill scale.
  // Of the layers bound to a column, a and c lose theirs to that raster, and d yields to e, which
  // keeps the one colour scale.
  check(ggplot, [
    [
      'each bound layer has a scale and a title of its own',
      { layers: bound },
      [
        'labs(fill = "kind")',
        '    fill = "#ff0000",',
        'ggnewscale::new_scale_fill() +\n  geom_sf(\n    data  = c,\n    aes(fill = `full name`),',
      ],
      ['scale_fill_manual'],
    ],
    [
      'an interactive map has one scale, and no basemap, arrow or file',
      {
        layers: bound,
        activeView: true,
        basemapId: 'osm-topo',
        exportOpts: PDF,
        annotations: { showNorthArrowExport: true },
      },
      ['library(ggspatial)\nlibrary(plotly)', 'plotly::ggplotly(p)'],
      ['ggnewscale', 'get_tiles', 'annotation_north_arrow', 'ggsave'],
    ],
    [
      'a map of the globe has no scale bar, and a column of many classes no legend',
      {
        layers: [vector('a', 'POLYGON', by('kind', 'categorical'), { geojson: MANY_KINDS })],
        viewBbox: [-50, -50, 50, 50],
        annotations: { showScalebarGgplot: true },
      },
      ['# No scale bar', 'show.legend = FALSE\n  )'],
      ['annotation_scale'],
    ],
    [
      'crosses are coloured like lines',
      { layers: [CROSSES] },
      ['aes(color = kind)'],
      ['aes(fill', 'color = "#ffffff"'],
    ],
    [
      'an interactive map shows one raster, and one layer by column for fill and one for colour',
      {
        layers: [
          raster('photo', { mode: 'rgb' }),
          raster('low', {}),
          ...bound,
          raster('high', {}),
          vector('d', 'LINESTRING', by('n', 'numeric')),
          vector('e', 'LINESTRING', by('n', 'numeric')),
        ],
        activeView: true,
      },
      [
        'data  = high[[1]]',
        'aes(color = as.numeric(n))',
        '# Nor are these rasters: photo, low\n# high lies beneath the other layers\n# In one colour, not by column: a, c, d\n',
      ],
      ['low[[1]]', 'aes(fill', 'ggnewscale', 'terra::stretch'],
    ],
    [
      'one raster needs no second scale',
      { layers: [raster('r', {})] },
      ['limits = c(0, 1), oob = scales::squish'],
      ['ggnewscale'],
    ],
    [
      'graticules without a view',
      { viewBbox: null, annotations: { showGraticulesGgplot: true } },
      ['coord_sf(\n    datum  = sf::st_crs(4326)\n  )'],
    ],
    [
      'no legend',
      { layers: ONE, annotations: { ggplotLegendPos: 'none' } },
      ['theme(\n  legend.position = "none"\n)', 'scale_fill_manual'],
    ],
  ])
})

// Three decimals are kept, a tiny negative number loses its sign along with its digits, and a huge
// one is written without an exponent. The parentheses around `2 ** 70` are required, since
// JavaScript rejects a unary minus directly before a power.
test.each([
  [12.5, '12.5'],
  [200, '200'],
  [0.0625, '0.063'],
  [-75.123456, '-75.123'],
  [-0.0001, '0'],
  [-(2 ** 70), '-1180591620717411303424'],
])('%d is written %s', (value, text) => expect(rNum(value)).toBe(text))

// The first box is shifted by two full turns, 720 degrees. The other two cross the antimeridian
// and keep their larger part: 160 to 190 is cut at 180, while 170 to 200 becomes -190 to -160 and
// is cut at -180. Latitudes stop at 85 either way.
test.each<[Bbox, Bbox]>([
  [
    [-730, 0, -710, 10],
    [-10, 0, 10, 10],
  ],
  [
    [160, -90, 190, 0],
    [160, -85, 180, 0],
  ],
  [
    [170, 0, 200, 88],
    [-180, 0, -160, 85],
  ],
])('the box %j lies on the globe as %j', (box, cut) => expect(onGlobe(box)).toEqual(cut))

// Fails in both directions, for a basemap without a provider and for a provider without a basemap.
// Sorting makes the order of the two lists irrelevant.
test('every basemap of the catalogue has a provider', () => {
  expect(Object.keys(BASEMAP_PROVIDERS).sort()).toEqual([...BASEMAPS_BY_ID.keys()].sort())
})
