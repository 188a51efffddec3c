/** The scripts of both dialects are run by a plain Rscript, and the files that they save are looked at. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import type { PlotFormat, RasterBandStats } from '@/core/r/protocol'
import { EMPTY_FEATURE_COLLECTION, type LayerFeatures } from '@/layers/types'
import { pointFeatures } from '@/map/test-layers'
import { hexChannels } from '@/styling/colors'
import { POINT_SHAPES } from '@/styling/point-shapes'
import { TEST_BAND, TEST_RASTER } from '@/styling/test-raster'
import { currentPackages, runR } from '../../../tests/support/r'
import { ALIGNS, COMPASS_TYPES, FONT_FAMILIES, GGPLOT_LEGEND_POSITIONS, GGPLOT_THEMES } from '../annotations'
import { generateGgplotCode } from './ggplot'
import type { Dialect } from './params'
import { BASEMAP_PROVIDERS } from './providers'
import { by, labelled, paramsOf, RED, raster, type TestMap, vector } from './test-maps'
import { generateTmapCode } from './tmap'

/** All of it lies around 7.5° E, 46.5° N, the centre of the picture. */
const OBJECTS = `
square <- function(x, y, r) sf::st_polygon(list(cbind(x + r * c(-1, 1, 1, -1, -1), y + r * c(-1, -1, 1, 1, -1))))
table <- function(...) {
  x <- sf::st_sf(n = c(1, 5, NA), kind = c("a", "b", NA), gap = c(NA, 1e5, 2), geometry = sf::st_sfc(..., crs = 4326))
  x[["full name"]] <- c("A", NA, "C")
  x$area <- units::set_units(c(1, 2, 3), "km^2")
  x$long <- bit64::as.integer64(x$n)
  x
}
polygons <- table(square(7.5, 46.5, 0.2), square(7.15, 46.15, 0.1), square(7.85, 46.85, 0.1))
lines <- do.call(table, lapply(c(46.5, 46.2, 46.8), function(y) sf::st_linestring(cbind(c(7.1, 7.9), y))))
points <- do.call(table, lapply(c(0, -0.3, 0.3), function(d) sf::st_point(c(7.5, 46.5) + d)))
bowtie <- sf::st_polygon(list(cbind(c(7.1, 7.2, 7.2, 7.1, 7.1), c(46.1, 46.2, 46.1, 46.2, 46.1))))
invalid <- table(square(7.5, 46.5, 0.2), bowtie, sf::st_polygon())
mixed <- table(square(7.5, 46.5, 0.2), lines$geometry[[2]], points$geometry[[3]])
collected <- table(sf::st_geometrycollection(mixed$geometry[1:2]), square(7.15, 46.85, 0.1), sf::st_polygon())
joined <- table(square(7.5, 46.5, 0.2), sf::st_union(polygons$geometry[2:3])[[1]], square(7.15, 46.85, 0.1))
bare <- sf::st_geometry(collected)
raised <- sf::st_zm(points, drop = FALSE, what = "Z")
polygons$day <- as.Date("2020-01-01") + c(0, 9, NA)
projected <- sf::st_transform(polygons, 2056)
queried <- dplyr::group_by(sf::st_set_geometry(polygons, "_ogr_geometry_"), day)
\`my data\` <- p <- tm <- bg <- polygons
e <- new.env()
e$lines <- polygons
none <- polygons[0, ]
one <- square(7.5, 46.5, 0.2)
shapes <- geos::as_geos_geometry(sf::st_geometry(polygons))
strips <- sf::st_sf(kind = letters[1:12], geometry = sf::st_sfc(lapply(1:12, function(i) square(7 + i / 13, 46.5, 0.03)), crs = 4326))
street <- table(square(7.5, 46.5, 1e-4), square(7.1, 46.1, 1e-4), square(7.9, 46.9, 1e-4))
ocean <- table(square(0, 0, 3), square(-150, 0, 20), square(150, 0, 20))
far_east <- table(square(-170, 0, 10), square(170, 0, 10), square(0, 60, 5))
islands <- table(square(175, -41, 2), square(170, -45, 1), square(172, -43, 0.5))
kiwi <- sf::st_transform(islands, 2193)

grid <- function(values, ...) terra::rast(nrows = 3, ncols = 3, extent = terra::ext(7, 8, 46, 47), crs = "EPSG:4326", vals = values, ...)
heights <- grid(c(1:4, 9, 5:8))
old <- raster::raster(heights)
tiny <- heights / 1e6
cover <- grid(c(30, 30, 30, 30, 40, 30, 30, 30, 30))
codes <- cover + 0
set.seed(1)
grain <- terra::rast(nrows = 1500, ncols = 1500, extent = terra::ext(7, 8, 46, 47), crs = "EPSG:4326", vals = runif(1500^2))
levels(cover) <- data.frame(id = c(10, 30, 40), cover = c("water", "wood", "field"))
truth <- heights > 4
soils <- terra::rast(nrows = 6, ncols = 8, extent = terra::ext(7, 8, 46, 47), crs = "EPSG:4326", vals = 1:48)
levels(soils) <- data.frame(id = 1:48, soil = paste("soil", 1:48))
namesakes <- codes
levels(namesakes) <- data.frame(id = c(10, 30, 40), cover = c("wood", "wood", ""))
tinted <- codes
terra::coltab(tinted) <- data.frame(c(30, 40), c("pink", "gray"))
tinted <- terra::writeRaster(tinted, "tinted.tif", datatype = "INT1U")
photo <- terra::disagg(c(heights, grid(c(9:6, 1, 5:2)), grid(c(9:6, 1, 5:2))), 10)
names(photo) <- c("r", "g", "b")

png::writePNG(array(rep(c(0, 0, 1), each = 256^2), c(256, 256, 3)), "tile.png")
get_tiles <- function(x, provider, ...) {
  stopifnot(provider %in% names(maptiles::get_providers()))
  maptiles::get_tiles(x, maptiles::create_provider("local", tile_url, citation = ""), ...)
}`

/**
 * Each script runs in an environment of its own, whose `ls` then shows what it left behind. The
 * calling handlers note messages and warnings without stopping the script, while an error ends it
 * and becomes text. Without a picture, or with a PDF, the verdict has no colours. Otherwise the
 * centre of 700 by 700 pixels is number 349 * 700 + 350, and a colour counts from 31 pixels on,
 * which leaves out rare blends along edges. `I()` keeps vectors of one element as JSON arrays.
 */
const JUDGE = `
# As in the application, a plot is shown as a picture: R's PDF device lacks most fonts.
options(device = "png")
judge <- function(code, file, interactive) {
  said <- character()
  note <- function(condition) said <<- c(said, conditionMessage(condition))
  own <- new.env()
  error <- tryCatch(withCallingHandlers({
    capture.output(shown <- eval(parse(text = code), own))
    if (interactive) stopifnot(inherits(if (inherits(shown, "tmap")) tmap::tmap_leaflet(shown) else shown, "htmlwidget"))
    ""
  }, message = note, warning = note), error = conditionMessage)
  result <- list(error = error, said = paste(said, collapse = "\\n"), assigned = I(ls(own)))
  if (!file.exists(file) || endsWith(file, "pdf")) return(result)
  # One integer for each pixel, row by row, with red in its lowest byte.
  image <- (if (endsWith(file, "png")) png::readPNG else jpeg::readJPEG)(file, native = TRUE)
  pixels <- as.vector(image)
  hex <- function(x) sprintf("#%02x%02x%02x", x %% 256L, x %/% 256L %% 256L, x %/% 65536L %% 256L)
  distinct <- unique(pixels)
  centre <- pixels[(nrow(image) / 2 - 1) * ncol(image) + ncol(image) / 2]
  c(result, centre = hex(centre), list(colors = I(hex(distinct[tabulate(match(pixels, distinct)) > 30]))))
}`

/**
 * What `judge` returns for one script, read back from JSON. `error` is empty when the script ran
 * to its end; `centre` and `colors` are absent when there was no PNG or JPG to read.
 */
type Verdict = { error: string; said: string; assigned: string[]; centre?: string; colors?: string[] }

/**
 * A map together with what its picture must look like. Without `only` the case runs in both
 * dialects, and `format` is PNG unless given. `centre` takes one colour per dialect where the
 * packages' own palettes differ.
 */
type Case = TestMap & {
  only?: Dialect
  format?: PlotFormat
  /** The colour in the middle of the picture. */
  centre?: string | Record<Dialect, string>
  /** Colours that are somewhere in it. */
  shows?: string[]
  /** How many it has, white among them, and all easy to tell apart. */
  distinct?: number
  /**
   * A colour that may not be among those counted; up to 30 stray pixels of it would go unnoticed.
   */
  lacks?: string
}

/**
 * BLUE is also the colour of the one tile that the local server hands out, so in the cases with a
 * basemap it shows that tiles were drawn.
 */
const [BLUE, GREEN] = ['#0000ff', '#00ff00']
/** Each package's own first colour. */
const LOWEST = { tmap: '#d6e7ff', ggplot: '#132b43' }
/**
 * The same for classes: the polygon in the middle has kind "a" and full name "A", the first in
 * order, just as its `n` of 1 is the lowest number.
 */
const FIRST = { tmap: '#ff9d9a', ggplot: '#f8766d' }

/**
 * The first argument of `vector` and `raster` is the name of an R variable made in OBJECTS.
 */
const POLYGONS = vector('polygons')
/**
 * The facts that ordinary objects share; a case adds the class.
 */
const plain = { hasCrs: true, hasCurves: false }
/**
 * Inverted, so that the highest values are black and the lowest white.
 */
const grays = { ramp: 'gray', invertRamp: true }
/**
 * The middle cell of `heights` holds 9, above the stretch of 1 to 8. The cases expect it black, so
 * a value beyond the range has to take the colour of the nearer end and not be dropped as missing.
 */
const HEIGHTS = raster('heights', grays, { stretchRange: { lo: [1], hi: [8] } })
/**
 * These repeat the levels that OBJECTS gives to `cover`. Its middle cell is 40 and the other eight
 * are 30, so a right picture has RED in the centre and GREEN around it. No cell is 10: were the
 * colours handed out by position among the classes present, BLUE would turn up and RED would not.
 */
const LEVELS = [
  { value: 10, label: 'water', color: BLUE },
  { value: 30, label: 'wood', color: GREEN },
  { value: 40, label: 'field', color: RED },
]
/**
 * Replaces the raster's bands by a single one, the test band with the given fields changed. `meta`
 * is built anew, so the shared test raster stays as it is.
 */
const withBand = (band: Partial<RasterBandStats>) => ({
  meta: { ...TEST_RASTER.meta, bands: [{ ...TEST_BAND, ...band }] },
})
/**
 * For `old`, which `raster::raster` makes from `heights`; its picture should match that of
 * HEIGHTS.
 */
const OLD = { meta: { ...TEST_RASTER.meta, isOld: true } }
const COVER = raster('cover', { mode: 'categorical' }, withBand({ levels: LEVELS }))
/**
 * For a band whose cells are codes with levels or a colour table but which is drawn as plain
 * numbers. `rasterExpr` then writes `* 1` after the band. From 30 to 40 on an uninverted gray
 * ramp, the middle cell of 40 is white and the rest are black.
 */
const CODED = { ...withBand({ coded: true }), stretchRange: { lo: [30], hi: [40] } }
/**
 * One class for each of the 48 cells of `soils`. The blues run from #000064 (100) to #0000f1 (241)
 * in steps of 3, so they always have two hex digits and no two are equal. If a package merged
 * classes, some of these colours would be missing from the picture.
 */
const SOILS = Array.from({ length: 48 }, (_, i) => ({
  value: i + 1,
  label: `soil ${i + 1}`,
  color: `#0000${(100 + 3 * i).toString(16)}`,
}))
/**
 * A layer without features that still has a bound column and a label, so the code for scales and
 * labels meets an empty table as well.
 */
const EMPTY = vector('none', 'POLYGON', by('n', 'numeric'), {
  geojson: EMPTY_FEATURE_COLLECTION,
  ...labelled('{kind}'),
})
/**
 * The geometry types of `mixed`, which has one polygon, one line and one point.
 */
const MIX = 'POLYGON,LINESTRING,POINT'
/**
 * The geometry type given for `collected` and `bare` names polygons and lines; that there is a
 * collection shows in these features alone. The geometry can stay empty because R draws its own
 * object, not this one.
 */
const COLLECTION: LayerFeatures = {
  type: 'FeatureCollection',
  features: [{ type: 'Feature', properties: {}, geometry: { type: 'GeometryCollection', geometries: [] } }],
}
/**
 * Large enough for the letters to pass the threshold of 30 pixels, and in colours that the shapes
 * beneath them don't have by default.
 */
const BIG_LABEL = { fontSize: 60, bold: true, color: GREEN, haloColor: BLUE }

/**
 * The keys become the names of the tests. The geometry lies around the centre of the default view,
 * so `centre` mostly tells which layer is on top there, and `shows` tells that others were drawn
 * at all. A case without any expected colour still checks that its script runs without an error or
 * a telling message.
 */
const LAYER_CASES: Record<string, Case> = {
  'polygons by a number with NA': { layers: [vector('polygons', 'POLYGON', by('n', 'numeric'))], centre: LOWEST },
  'polygons by a text': { layers: [vector('polygons', 'POLYGON', by('full name', 'categorical'))], centre: FIRST },
  'polygons by long integers': {
    layers: [vector('polygons', 'POLYGON', by('long', 'numeric'))],
    facts: { polygons: { class: 'sf', ...plain, boundClass: 'integer64' } },
    centre: LOWEST,
  },
  'twelve classes': {
    layers: [
      vector(
        'strips',
        'POLYGON',
        { ...by('kind', 'categorical'), borderWidth: 0 },
        { geojson: pointFeatures([...Array(12).keys()], (row) => ({ kind: 'abcdefghijkl'[row] })) },
      ),
    ],
    distinct: 13,
  },
  'polygons by a column with units': { layers: [vector('polygons', 'POLYGON', by('area', 'numeric'))], centre: LOWEST },
  'a column that is gone': {
    layers: [vector('polygons', 'POLYGON', by('gone', 'numeric'), labelled('{gone}'))],
    centre: RED,
  },
  'a half-typed colour': { layers: [vector('polygons', 'POLYGON', { fillColor: '#1a' })], centre: RED },
  lines: { layers: [vector('lines', 'LINESTRING', { lineWidth: 12 })], centre: RED },
  ...Object.fromEntries(
    POINT_SHAPES.map((shape): [string, Case] => [
      `a ${shape}`,
      { layers: [vector('points', 'POINT', { pointShape: shape, pointSize: 30 })], shows: [RED] },
    ]),
  ),
  'crosses by a text': {
    layers: [vector('points', 'POINT', { pointShape: 'cross', pointSize: 30, ...by('kind', 'categorical') })],
    annotations: { showLegendExport: true },
  },
  'labels with gaps, on an invalid and an empty polygon': {
    layers: [vector('invalid', 'POLYGON', {}, labelled('{full name}: {gap}', BIG_LABEL))],
    shows: [GREEN],
  },
  'labels with a halo': {
    only: 'tmap',
    layers: [vector('points', 'POINT', {}, labelled('kind', BIG_LABEL))],
    shows: [GREEN, BLUE],
  },
  'a label without a value': {
    layers: [vector('street', 'POLYGON', {}, labelled('{gap}', BIG_LABEL))],
    viewBbox: [7.4, 46.4, 7.6, 46.6],
    lacks: GREEN,
  },
  'labels along lines': { layers: [vector('lines', 'LINESTRING', {}, labelled('{kind}', BIG_LABEL))], shows: [GREEN] },
  'a literal label on one geometry without a CRS': {
    layers: [vector('one', 'POLYGON', {}, labelled('Here', BIG_LABEL))],
    facts: { one: { class: 'sfg', hasCrs: false, hasCurves: false } },
    shows: [RED, GREEN],
  },
  'a geos vector': { layers: [vector('shapes')], facts: { shapes: { class: 'geos_geometry', ...plain } }, centre: RED },
  'mixed geometries': { layers: [vector('mixed', MIX, {}, labelled('{gap}'))], centre: RED },
  'every kind of a mix': {
    only: 'tmap',
    layers: [
      vector('mixed', MIX, { fillOpacity: 0, borderColor: BLUE, fillColor: GREEN, lineWidth: 12, pointSize: 0.1 }),
      { ...vector('mixed', MIX, { fillOpacity: 0, borderColor: BLUE, lineWidth: 0, pointSize: 30 }), id: 'again' },
    ],
    centre: '#ffffff',
    shows: [BLUE, GREEN, RED],
  },
  'a mix that lacks a kind': {
    layers: [vector('polygons', MIX, { fillOpacity: 0, borderColor: BLUE, pointSize: 30, lineWidth: 12 })],
    lacks: RED,
  },
  'a geometry collection': {
    layers: [vector('collected', 'POLYGON,LINESTRING', {}, { geojson: COLLECTION })],
    centre: RED,
  },
  'a collection in a bare vector': {
    layers: [vector('bare', 'POLYGON,LINESTRING', {}, { geojson: COLLECTION })],
    centre: RED,
  },
  'the world over a layer in a local projection': {
    layers: [vector('projected'), vector('ocean', 'POLYGON', { fillColor: BLUE })],
    viewBbox: [-180, -80, 180, 80],
    centre: BLUE,
  },
  'the date line over a layer in a projection of New Zealand': {
    layers: [vector('kiwi'), vector('far_east', 'POLYGON', { fillColor: BLUE })],
    viewBbox: [-180, -80, 180, 80],
    centre: '#ffffff',
    shows: [BLUE],
  },
  'points with heights': { layers: [vector('raised', 'POINT', { pointSize: 30 }, labelled('{gap}'))], centre: RED },
  'polygons by a date': {
    layers: [vector('polygons', 'POLYGON', by('day', 'categorical'))],
    annotations: { showLegendExport: true },
    centre: { tmap: '#440154', ggplot: LOWEST.ggplot },
  },
  'a grouped layer with the geometry column of a queried file, by a date and with a label': {
    layers: [
      vector('queried', 'POLYGON', { ...by('day', 'categorical'), fillOpacity: 0 }, labelled('Here', BIG_LABEL)),
    ],
    centre: GREEN,
  },
  'dates as labels': { layers: [vector('polygons', 'POLYGON', {}, labelled('{day}'))] },
  'layers outside the box': {
    layers: [HEIGHTS, POLYGONS, vector('islands')],
    viewBbox: [171, -44, 179, -38],
    centre: RED,
  },
  'projected data': { layers: [vector('projected')], centre: RED, shows: ['#ffffff'] },
  'an odd name, and a namesake in an environment': {
    layers: [vector('my data', 'POLYGON', { fillColor: BLUE }), vector('lines', 'POLYGON', {}, { envName: 'e' })],
    centre: RED,
  },
  'a single band': { layers: [HEIGHTS], centre: '#000000' },
  'a RasterLayer': {
    layers: [raster('old', grays, { ...OLD, stretchRange: { lo: [1], hi: [8] } })],
    centre: '#000000',
  },
  'a band of small values': {
    layers: [raster('tiny', grays, { stretchRange: { lo: [1e-6], hi: [8e-6] } })],
    centre: '#000000',
  },
  'a stretch without length': {
    layers: [raster('heights', grays, { stretchRange: { lo: [3], hi: [3] } })],
    centre: '#000000',
  },
  'a factor with a level that no cell has': { layers: [COVER], centre: RED, shows: [GREEN] },
  'numbers as categories': {
    layers: [
      raster('codes', { mode: 'categorical', categories: LEVELS.slice(1).map((level) => ({ ...level, label: '' })) }),
    ],
    centre: RED,
  },
  'TRUE and FALSE': {
    layers: [raster('truth', { ramp: 'gray' }, withBand({ coded: true }))],
    centre: '#ffffff',
    shows: ['#000000'],
  },
  'a factor as a single band': {
    layers: [raster('cover', { ramp: 'gray' }, CODED)],
    centre: '#ffffff',
    shows: ['#000000'],
  },
  'a band with a colour table': {
    layers: [raster('tinted', { ramp: 'gray' }, CODED)],
    centre: '#ffffff',
    shows: ['#000000'],
  },
  'classes without a name of their own': {
    layers: [
      raster(
        'namesakes',
        { mode: 'categorical' },
        withBand({ levels: LEVELS.map((level, i) => ({ ...level, label: i < 2 ? 'wood' : '' })) }),
      ),
    ],
    centre: RED,
    shows: [GREEN],
  },
  'more classes than tmap keeps apart': {
    layers: [raster('soils', { mode: 'categorical' }, withBand({ levels: SOILS }))],
    shows: SOILS.map(({ color }) => color),
  },
  'red, green and blue': { layers: [raster('photo', { mode: 'rgb', bands: [1, 2, 3] })], centre: RED },
  'a translucent photo': {
    layers: [{ ...raster('photo', { mode: 'rgb', bands: [1, 2, 3] }), opacity: 0.6 }],
    centre: '#ff6666',
  },
  'one band as red, green and blue': {
    layers: [raster('photo', { mode: 'rgb' })],
    centre: '#ffffff',
    shows: ['#000000'],
  },
  'polygons over two rasters': { layers: [COVER, HEIGHTS, POLYGONS], centre: RED },
  'a raster between polygons': {
    layers: [vector('my data', 'POLYGON', { fillColor: BLUE }), HEIGHTS, vector('points', 'POINT', { pointSize: 30 })],
    centre: RED,
  },
  'a raster over bound polygons': {
    layers: [vector('polygons', 'POLYGON', by('kind', 'categorical')), HEIGHTS],
    centre: '#000000',
  },
  'a number beneath a text, in fill and in colour': {
    layers: [
      vector('lines', 'LINESTRING', by('n', 'numeric')),
      { ...vector('lines', 'LINESTRING', by('kind', 'categorical')), id: 'again' },
      vector('my data', 'POLYGON', by('n', 'numeric')),
      vector('polygons', 'POLYGON', by('kind', 'categorical')),
    ],
    centre: FIRST,
  },
  'an empty layer first': { layers: [EMPTY, POLYGONS], centre: RED },
  'only an empty layer': { layers: [EMPTY] },
  'no layer': { annotations: { showNorthArrowExport: true, showScalebarGgplot: true } },
  'no view yet': { layers: [POLYGONS], viewBbox: null, basemapId: 'osm-standard', shows: [RED, BLUE] },
  'a view in the next copy of the world': { layers: [POLYGONS], viewBbox: [367, 46, 368, 47], centre: RED },
  'a street': {
    layers: [vector('street')],
    viewBbox: [7.4997, 46.4997, 7.5003, 46.5003],
    centre: RED,
    shows: ['#ffffff'],
  },
  'tiles beneath layers named like the variables': {
    layers: [vector('p'), vector('tm'), vector('bg')],
    basemapId: 'osm-standard',
    centre: RED,
    shows: [BLUE],
  },
  'tiles up to the date line': {
    layers: [vector('islands')],
    basemapId: 'carto-positron',
    tileZoom: 3,
    viewBbox: [171, -44, 179, -38],
    centre: RED,
    shows: [BLUE],
  },
  'tiles of more than the world': {
    layers: [vector('islands')],
    basemapId: 'esri-gray',
    tileZoom: 1,
    viewBbox: [-250, -120, 250, 120],
    centre: BLUE,
  },
  'a JPG': { layers: [POLYGONS], format: 'jpg', shows: ['#ffffff'] },
  'a PDF in Arial': { layers: [POLYGONS], format: 'pdf', annotations: { fontFamily: 'Arial', showTitle: true } },
  'an interactive map': {
    activeView: true,
    basemapId: 'stadia-smooth',
    layers: [
      HEIGHTS,
      vector('polygons', 'POLYGON', by('n', 'numeric'), labelled('{kind}')),
      vector('points', 'POINT', by('kind', 'categorical')),
      vector('lines', 'LINESTRING'),
    ],
    annotations: {
      showTitle: true,
      showCaption: true,
      showLegendExport: true,
      showCompassExport: true,
      showScalebar: true,
      showGraticules: true,
    },
  },
  'interactive multipolygons beside polygons': {
    activeView: true,
    layers: [vector('joined', 'POLYGON,MULTIPOLYGON', by('kind', 'categorical'))],
  },
  'interactive, a large raster': {
    activeView: true,
    layers: [raster('grain', {}, { meta: { ...TEST_RASTER.meta, nrow: 1500, ncol: 1500 } })],
  },
  'an interactive map without layers': { activeView: true, basemapId: 'osm-standard' },
}

/**
 * The order matters, as `decorated` picks by index. There are eight, so the choices 0 to 7 and 8
 * to 15 each go through them once.
 */
const POSITIONS = ['top-left', 'top', 'top-right', 'left', 'right', 'bottom-left', 'bottom', 'bottom-right'] as const
const CORNERS = ['top-left', 'top-right', 'bottom-left', 'bottom-right'] as const

/**
 * Wraps around at the end: with eight items, index 11 gives the fourth. An empty list gives
 * undefined and so throws, which also spares callers a check for undefined.
 */
function nth<Item>(items: readonly Item[], i: number): Item {
  const item = items[i % items.length]
  if (item === undefined) throw new Error('No choices')
  return item
}

/** Everything switched on; sixteen of them hold every choice, and each position inside and outside. */
function decorated(i: number): Case {
  // The first eight choices put things inside the map's frame and the last eight outside. Choices
  // 0 and 8 thus both start at 'top-left', once on either side.
  const [isInside, isOdd, align] = [i < 8, i % 2 === 1, nth(ALIGNS, i).value]
  // The position that is `k` steps further on, with a justification that fits it.
  const place = (k: number) => {
    const position = nth(POSITIONS, i + k)
    // Beside the map things are aligned vertically, above and below it horizontally, so the two
    // kinds of position need different words.
    const isUpright = position === 'left' || position === 'right'
    // `as const` makes this a pair, so that `[0]` and `[1]` below keep their own types.
    return [position, isUpright ? nth(['top', 'center', 'bottom'] as const, i) : align] as const
  }
  // The offsets differ modulo eight, so no two of the three share a position. Choice 6 puts the
  // legend at 'bottom', the compass at 'top' and the scale bar at 'left'.
  const [legend, compass, scalebar] = [place(0), place(3), place(5)]
  const side = isInside ? 'inside' : 'outside'
  // `only: undefined` leaves the case to both dialects, through the default in the filter below;
  // the outside positions are for tmap alone. The title has quotes, a backslash and an umlaut to
  // try the escaping, and the breaks hold an 'x' that is no number. The lines have no bound column
  // in any choice, so they keep a plain colour for `shows`. The small spreads only group related
  // settings; no key occurs twice.
  return {
    only: isInside ? undefined : 'tmap',
    layers: [
      vector('polygons', 'POLYGON', {
        fillOpacity: 0.5,
        ...(i % 4 < 2 ? by('n', 'numeric') : by('kind', 'categorical')),
      }),
      vector('lines', 'LINESTRING', { lineWidth: 8, lineDash: nth(['solid', 'dashed', 'dotted'] as const, i) }),
      vector('points', 'POINT', i % 3 === 0 ? by('kind', 'categorical') : {}, { opacity: 0.7 }),
    ],
    shows: [RED],
    annotations: {
      ...{ showTitle: true, titleAlign: align, titleJust: align, titlePosition: side, titleText: 'A "title" \\ ü' },
      ...{ showSubtitle: true, subtitleText: 'Below', subtitleAlign: align, subtitlePosition: side },
      ...{ showCaption: true, captionAlign: align, captionPosition: side },
      ...{ showLegendExport: true, legendExportPosition: legend[0], legendExportJustification: legend[1] },
      ...{ legendExportPositionIn: isInside, legendExportOrientation: isOdd ? 'landscape' : 'portrait' },
      ...{ showCompassExport: true, compassExportPosition: compass[0], compassExportJustification: compass[1] },
      ...{ compassExportPositionIn: isInside, compassExportType: nth(COMPASS_TYPES, i) },
      ...{ showScalebar: true, scalebarPosition: scalebar[0], scalebarJustification: scalebar[1] },
      ...{ scalebarPositionIn: isInside, scalebarBreaks: isOdd ? '0, 10,x,20' : '' },
      ...{
        showGraticules: true,
        showGraticulesGgplot: true,
        showPanelBorder: isOdd,
        ggplotTheme: nth(GGPLOT_THEMES, i),
      },
      ...{ fontFamily: nth(FONT_FAMILIES, i).value, baseFontSize: 10, showFrame: isOdd, frameR: 0.5 },
      ...{ outerMarginTop: i % 3, innerMarginLeft: i % 2, outerBgColor: isOdd ? '#eeeeee' : '' },
      ...{ ggplotLegendPos: nth(GGPLOT_LEGEND_POSITIONS, i), ggplotLegendDir: isOdd ? 'horizontal' : 'vertical' },
      ...{ ggplotLegendTitle: isOdd ? 'Key' : '', ggplotLegendBgAlpha: 0.5, ggplotLegendFrame: isOdd },
      ...{ showNorthArrowExport: true, northArrowExportPos: nth(CORNERS, i) },
      northArrowExportStyle: nth(['split', 'open', 'simple'] as const, i),
      ...{ showScalebarGgplot: true, scalebarGgplotPos: nth(CORNERS, i + 1) },
      ...{ scalebarGgplotStyle: isOdd ? 'bar' : 'ticks', scalebarGgplotUnits: isOdd ? 'imperial' : 'metric' },
    },
  }
}

/** Between any two of the colours, as a distance in red, green and blue. */
function smallestStep(colors: string[] = []): number {
  // Each pair is compared once: colour `i` meets only those after it, so four colours give six
  // steps.
  const steps = colors.flatMap((one, i) =>
    colors.slice(i + 1).map((other) => {
      const channels = hexChannels(other)
      return Math.hypot(...hexChannels(one).map((value, k) => value - (channels[k] ?? 0)))
    }),
  )
  // With fewer than two colours there are no steps and the result is Infinity, which passes any
  // lower bound. The number of colours therefore has to be checked as well.
  return Math.min(...steps)
}

/**
 * Pairs of name and case. The return type keeps each one a tuple, and the names count from 1 while
 * `decorated` counts from 0.
 */
const CASES = [
  ...Object.entries(LAYER_CASES),
  ...Array.from({ length: 16 }, (_, i): [string, Case] => [`everything around the map, choice ${i + 1}`, decorated(i)]),
]

const GENERATORS = { tmap: generateTmapCode, ggplot: generateGgplotCode }

// All scripts of a dialect run in one R process, started in `beforeAll`; the tests merely look up
// their verdicts. `cases`, the calls and the verdicts share one order, and the index ties them
// together.
describe.each(['tmap', 'ggplot'] as const)('%s', (dialect) => {
  // A case without `only` takes the current dialect as its default and so passes the filter.
  const cases = CASES.filter(([, { only = dialect }]) => only === dialect)
  let folder: string
  // Filled in `beforeAll`, after the table of tests has been built. The tests can therefore get an
  // index from that table, but not a verdict.
  let verdicts: Verdict[]
  // The same tile answers every address. It is read at each request because neither the folder nor
  // the file exists yet: R writes the tile while OBJECTS runs.
  const tiles = createServer((_request, response) => response.end(readFileSync(join(folder, 'tile.png'))))

  beforeAll(async () => {
    // R's working directory, so the pictures, the tile and the verdicts all land in it and vanish
    // with it.
    folder = mkdtempSync(join(tmpdir(), 'tervik-test-'))
    // Port 0 lets the system choose a free one, so both dialects can have a server. The port is
    // known once the server listens, hence the wait.
    await new Promise<void>((resolve) => tiles.listen(0, '127.0.0.1', resolve))
    const address = tiles.address()
    const calls = cases.map(([, { format = 'png', annotations, ...map }], i) => {
      // The index keeps the names apart. The rest is there to be awkward: R's graphics devices
      // read `%d` in a file name as the page number, so an unescaped '50%done' would be saved
      // under another name and `judge` would find no picture.
      const path = `${i} at 50%done.${format}`
      // An interactive map saves nothing, so its verdict has no colours. For the others an even
      // size gives `judge` a whole index for the middle pixel.
      const exportOpts = map.activeView
        ? undefined
        : ({ path, width: 700, height: 700, units: 'px', dpi: 120 } as const)
      // A ggplot legend would take room beside the map and shift its middle away from the
      // picture's centre. It is off by default, and a case's own annotations, spread later, can
      // bring it back.
      const params = paramsOf({ ...map, exportOpts, annotations: { ggplotLegendPos: 'none', ...annotations } })
      // The script goes in as a string and `judge` parses it, so even a syntax error stays with
      // its own case and doesn't stop the whole run.
      return `judge(${rStr(GENERATORS[dialect](params))}, ${rStr(path)}, ${params.activeView ? 'TRUE' : 'FALSE'})`
    })
    // The address must come before the scripts, since the `get_tiles` in OBJECTS uses it. A plain
    // call finds that function before the one in maptiles, because the global environment is
    // searched ahead of attached packages. `sf_proj_network(FALSE)` keeps PROJ from fetching
    // grids. `auto_unbox` writes single values as plain JSON values.
    const code = `tile_url <- "http://127.0.0.1:${typeof address === 'object' && address?.port}/{z}/{x}/{y}.png"
      ${OBJECTS}
      sf::sf_proj_network(FALSE)
      ${JUDGE}
      jsonlite::write_json(list(${calls.join(',\n')}), "verdicts.json", auto_unbox = TRUE)`
    // Waiting without blocking matters here: the tile server lives in this process and has to
    // answer while R runs.
    await runR(code, { env: currentPackages(), cwd: folder })
    verdicts = JSON.parse(readFileSync(join(folder, 'verdicts.json'), 'utf8'))
  }, 600_000)

  afterAll(() => {
    tiles.close()
    rmSync(folder, { recursive: true, force: true })
  })

  test.each(cases.map(([name, map], i) => ({ name, map, i })))('$name', ({ map, i }) => {
    const verdict = nth(verdicts, i)
    // This comes first, so that a broken script is reported with R's message and not as a wrong
    // colour.
    expect(verdict.error).toBe('')
    // Complaints about arguments that a package doesn't know, or that tmap takes for its version 3
    // style, mean the generated code is off even though it runs. Other messages and warnings may
    // pass.
    expect(verdict.said).not.toMatch(/unknown (argument|param|aesth)|v3|unrecognized|unused|ignor/i)
    // A static script must leave no variable behind in the environment it ran in; an interactive
    // one may.
    if (!map.activeView) expect(verdict.assigned).toEqual([])
    if (map.distinct) expect(verdict.colors).toHaveLength(map.distinct)
    // The twelve strips and the white background make 13 colours. Counting alone would accept near
    // twins, so any two must also lie more than 30 apart.
    if (map.distinct) expect(smallestStep(verdict.colors)).toBeGreaterThan(30)
    if (map.centre) expect(verdict.centre).toBe(typeof map.centre === 'string' ? map.centre : map.centre[dialect])
    if (map.lacks) expect(verdict.colors).not.toContain(map.lacks)
    // Order doesn't matter and further colours are allowed.
    if (map.shows) expect(verdict.colors).toEqual(expect.arrayContaining(map.shows))
  })
})

test('maptiles and leaflet know every provider', async () => {
  // Quoted for R. The empty array drops the null names of `none` through `flatMap`, and in the
  // template the list turns into text joined by commas, ready for `c()`.
  const names = (of: 'maptiles' | 'leaflet') =>
    Object.values(BASEMAP_PROVIDERS).flatMap((provider) => (provider[of] ? rStr(provider[of]) : []))
  // `setdiff` leaves the names that the package doesn't have, and `cat` prints nothing for an
  // empty result. The expected output is thus an empty string, and a failure shows the unknown
  // names themselves.
  const unknown = `cat(setdiff(c(${names('maptiles')}), names(maptiles::get_providers())))
    cat(setdiff(c(${names('leaflet')}), names(leaflet::providers)))`
  expect(await runR(unknown, { env: currentPackages() })).toBe('')
}, 120_000)
