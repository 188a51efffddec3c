/*
 * Pairs raster forms with an R condition on the result, or with the error they must show. The
 * helpers build R source text and calculate nothing here, so their arguments can be any R
 * expression that fits inside `c(...)` or a comparison. Many cases use the four-by-four grid `g`,
 * which keeps the expected cells small enough to work out by hand. The write cases can also open
 * the file from disk, and the last ones are generated by running each format over several rasters.
 */
import type { Case } from './case'

// `g` holds 1 to 16, row by row from the top left.
const g = { r: 'g' }
/**
 * Compares the whole raster, cell by cell in order, so a gap has to be listed as NA, as in `1:5,
 * NA, 7:16`. The `cells` inside the string is an R function, not this one. For the sum over
 * `holed`, the first block is 1 + 2 + 5 = 8, because cell 6 is missing and gets skipped; the next
 * is 3 + 4 + 7 + 8 = 22.
 */
const cells = (list: string) => `near(cells(out), c(${list}))`
/**
 * Drops the gaps before comparing, so it proves which values remain and in what order, but not
 * where the gaps lie. Add a check on `ncell` where the size matters: the crop to `strips` must
 * have 6 cells, of which 5 hold a value.
 */
const kept = (list: string) => `near(stats::na.omit(cells(out)), c(${list}))`
/**
 * Checks a single cell, with `index` counted from 1 as in R. In the focal sum, cell 1 is a corner
 * and adds only 1 + 2 + 5 + 6 = 14, while cell 6 has all nine neighbours, itself included: 1 + 2 +
 * 3 + 5 + 6 + 7 + 9 + 10 + 11 = 54.
 */
const cell = (index: number, value: string) => `near(cells(out)[${index}], ${value})`
/**
 * Reads the raster back from disk, so that a loss of values in the written file shows up even if
 * `out` is right. It fits only forms that give no `path`, since the name is fixed.
 */
const FILE = 'cells(terra::rast("output.tif"))'
// The gap among the cells 1 to 16 is still one.
const STILL_HOLED = 'max(cells(out), na.rm = TRUE) <= 16 && anyNA(cells(out))'
/**
 * A second raster in another CRS has to be refused, whether it serves as mask, template or mosaic
 * partner. Vector layers are treated differently: `spots_deg` works on `g` and gives a result.
 */
const ANOTHER_CRS = /reproject it first/

/**
 * In a calculator expression, A and B stand for the first and second input, whatever the rasters
 * are called: with `B` (3 times 1 to 16) first and `A` second, `A - B` gives 2 times 1 to 16.
 * Reclassify rules are from, to and new value. Cell 4 fits both `1,4,0` and `4,Inf,1` and must
 * become 0, and the unfinished `7,8` changes nothing. Where `g` and `east` overlap, cell 3 gives 3
 * + 100 = 103 as a sum and 51.5 as a median. Points with `n` of 2 and 6 share a cell, hence the 8.
 */
export const RASTER_CASES: Case[] = [
  [
    'raster-project',
    { r: 'elev', crs: '2169', method: 'near' },
    'near(terra::xmin(out), 49000, 0.05) && all(stats::na.omit(cells(out)) %in% cells(elev))',
  ],
  [
    'raster-project',
    { r: 'church', crs: '28992' },
    'near(colMeans(terra::xyFromCell(out, 1:terra::ncell(out))), c(155000, 463000), 1e-4)',
  ],
  ['raster-project', { r: 'whole', crs: '4326', method: 'near' }, STILL_HOLED],
  ['raster-crop', { ...g, v: 'strips' }, `terra::ncell(out) == 6 && ${kept('10, 11, 14, 15, 16')}`],
  ['raster-crop', { ...g, v: 'spots_deg', mask: 'false' }, 'terra::ncell(out) > 1 && !anyNA(cells(out))'],
  ['raster-crop', { ...g, by: 'extent', xmin: '5e5', xmax: '500200', ymin: '4e6', ymax: '4000100' }, cells('13, 14')],
  ['raster-mask', { ...g, v: 'spots_deg' }, kept('1, 16')],
  ['raster-mask', { ...g, by: 'raster', mr: 'holed', inverse: 'true' }, kept('6')],
  ['raster-mask', { ...g, by: 'raster', mr: 'elev' }, ANOTHER_CRS],
  ['raster-resample', { ...g, template: 'east', method: 'near' }, kept('3, 4, 7, 8, 11, 12, 15, 16')],
  ['raster-resample', { ...g, by: 'res', res: '50', method: 'near' }, 'near(cells(out)[1:4], c(1, 1, 2, 2))'],
  ['raster-resample', { r: 'whole', by: 'res', res: '50', method: 'near' }, STILL_HOLED],
  ['raster-resample', { ...g, template: 'elev' }, ANOTHER_CRS],
  ['raster-aggregate', { r: 'holed', fun: 'sum' }, cells('8, 22, 46, 54')],
  ['raster-aggregate', { r: 'shares', fun: 'modal' }, cells('0.2, 0.2, 0.4, 0.4')],
  ['raster-aggregate', { ...g, fun: 'sd' }, cell(1, 'sd(c(1, 2, 5, 6))')],
  ['raster-disagg', g, 'terra::ncell(out) == 64 && near(cells(out)[1:4], c(1, 1, 2, 2))'],
  ['raster-disagg', { r: 'whole', method: 'bilinear' }, STILL_HOLED],
  ['raster-mosaic', { r: 'island', r2: 'east' }, 'near(cells(out)[7:12], c(NA, 6, 7, 100, 100, 100))'],
  ['raster-mosaic', { r: 'island', r2: 'askew' }, 'near(cells(out)[6:10], c(NA, 6, 7, 100, 100))'],
  [
    'raster-mosaic',
    { ...g, r2: 'east', op: 'mosaic', fun: 'sum' },
    'near(cells(out)[1:6], c(1, 2, 103, 104, 100, 100))',
  ],
  ['raster-mosaic', { ...g, r2: 'east', op: 'mosaic', fun: 'median' }, cell(3, '51.5')],
  ['raster-mosaic', { ...g, r2: 'elev', op: 'mosaic' }, ANOTHER_CRS],
  ['raster-reclassify', { ...g, rules: '1,4,0; 4,Inf,1; 7,8;' }, cells('rep(0, 4), rep(1, 12)')],
  ['raster-calculator', { r: 'B', r2: 'A', expr: 'A - B' }, cells('1:16 * 2')],
  ['raster-calculator', { r: 'A', r2: 'B', expr: 'mean(A, B)' }, cells('1:16 * 2')],
  ['raster-focal', { ...g, fun: 'sum' }, `${cell(1, '14')} && ${cell(6, '54')}`],
  ['raster-focal', { r: 'shares', fun: 'modal' }, cell(6, '0.2')],
  ['raster-terrain', { r: 'slope' }, cell(6, '45')],
  ['raster-terrain', { ...g, v: 'roughness' }, cell(6, '10')],
  // The ramp faces west, and the sun stands square on it.
  ['raster-hillshade', { r: 'slope', direction: '270' }, cell(6, '1')],
  ['raster-distance', { r: 'island' }, `${cell(5, '100')} && ${cell(14, '200')}`],
  ['raster-trim', { r: 'island' }, cells('6, 7')],
  ['raster-extend', { ...g, cells: '1' }, `terra::ncell(out) == 36 && ${kept('1:16')}`],
  ['raster-set-nodata', { ...g, value: '6' }, cells('1:5, NA, 7:16')],
  ['raster-rescale', { ...g, maxv: '150' }, cells('0:15 * 10')],
  ['raster-rescale', { ...g, minv: '-1', maxv: '1' }, cells('seq(-1, 1, length.out = 16)')],
  ['raster-rescale', { ...g, minv: '1', maxv: '5' }, cells('seq(1, 5, length.out = 16)')],
  ['raster-fill-na', { r: 'holed', w: '3' }, cells('1:16')],

  ['raster-subset-bands', { r: 'bands', bands: '3, 1' }, cells('1:16 * 5, 1:16')],
  ['raster-stack', { ...g, r2: 'B' }, cells('1:16, 1:16 * 3')],
  [
    'raster-rename-bands',
    { r: 'bands', names: 'r,, n"ir, b' },
    `identical(names(out), c("r", 'n"ir', "b")) && names(bands)[1] == "red"`,
  ],
  ['raster-band-index', { r: 'bands', b1: '2', b2: '1' }, `${cells('rep(0.5, 16)')} && names(out) == "ndvi"`],

  ['raster-rasterize', { v: 'spots_deg', field: 'n', by: 'template', template: 'g', fun: 'sum' }, kept('1, 8')],
  ['raster-rasterize', { v: 'spots', field: 'n', res: '130', fun: 'sum' }, 'sum(cells(out), na.rm = TRUE) == 9'],
  ['raster-rasterize', { v: 'spots', field: 'some', by: 'template', template: 'g' }, kept('1, 6')],
  ['raster-rasterize', { v: 'pairs', field: 'n', by: 'template', template: 'g' }, kept('3, 5, 3')],
  ['raster-rasterize', { v: 'pairs' }, kept('1, 1, 1')],
  ['raster-rasterize', { v: 'strips' }, kept('rep(1, 6)')],
  ['raster-rasterize', { v: 'spots_km', field: 'km', by: 'template', template: 'g', fun: 'max' }, kept('5, 9')],
  [
    'raster-rasterize',
    { v: 'squares', field: 'kind', by: 'template', template: 'g' },
    'identical(as.character(as.data.frame(out)[2:3, 1]), c("wood", "field"))',
  ],
  [
    'raster-to-points',
    { r: 'island' },
    'near(out$v, 6:7) && near(sf::st_coordinates(out), at(c(1.5, 2.5), 2.5), 1e-12)',
  ],
  ['raster-to-polygons', { r: 'shares' }, 'near(sort(out$v), c(0.2, 0.4)) && near(ha(out), c(8, 8))'],
  ['raster-to-polygons', { r: 'holed', dissolve: 'false' }, 'nrow(out) == 15'],
  [
    'raster-contours',
    { r: 'slope', nlevels: '3' },
    'near(sf::st_bbox(out[out$level == 100, ])[c(1, 3)], c(500150, 500150))',
  ],
  [
    'raster-extract-points',
    { ...g, pts: 'spots_deg' },
    'near(out$v, c(1, 16, 16)) && identical(out$geom, spots_deg$geom)',
  ],
  [
    'raster-zonal-stats',
    { ...g, zones: 'squares_deg', fun: 'sum' },
    'near(out$v, c(60, 76)) && sf::st_is_longlat(out)',
  ],
  ['raster-zonal-stats', { ...g, zones: 'strips', fun: 'sd' }, 'near(out$v, c(1, sqrt(0.5)))'],
  [
    'raster-sample',
    { ...g, size: '5' },
    'nrow(out) == 5 && near(out$v, terra::cellFromXY(g, sf::st_coordinates(out)))',
  ],

  ['raster-to-df', { r: 'island' }, 'near(unlist(out), c(at(c(1.5, 2.5), 2.5), 6, 7), 1e-12)'],
  ['raster-from-xyz', { df: 'xyz' }, `${cells('5:8')} && terra::is.lonlat(out)`],
  [
    'raster-global-stats',
    { r: 'bands' },
    'near(unlist(out["nir", c("mean", "min", "max", "sum", "sd")]), 3 * c(8.5, 1, 16, 136, sd(1:16)))',
  ],
  ['raster-freq', { r: 'slope' }, 'near(out$value, 0:3 * 100) && all(out$count == 4)'],
  ['raster-write', { ...g, path: 'a "grid".tif' }, `near(cells(terra::rast('a "grid".tif')), 1:16)`],
  ['raster-write', { ...g, format: 'cog' }, 'any(grepl("LAYOUT=COG", terra::describe("output.tif")))'],
  ...[
    ['bytes', 'x.asc', 'AAIGrid'],
    ['logo', 'x.grd', 'RRASTER'],
    ['logo', 'x.img', 'HFA'],
    ['logo', 'x.nc', 'netCDF'],
  ].map(
    ([r = '', path = '', format]): Case => [
      'raster-write',
      { r, path },
      `near(cells(out), cells(${r}), 0) && grepl("${format}", terra::describe("${path}")[1])`,
    ],
  ),
  ...['gtiff', 'cog'].flatMap((format): Case[] => [
    ...['logo', 'codes', 'bytes', 'elev'].map(
      (r): Case => ['raster-write', { r, format }, `near(${FILE}, cells(${r}), 0)`],
    ),
    ['raster-write', { r: 'land', format }, 'identical(labels_of(terra::rast("output.tif")), labels_of(land))'],
    [
      'raster-write',
      { r: 'classes', format },
      'identical(labels_of(terra::rast("output.tif")), labels_of(classes)) && identical(colours_of(out), colours_of(classes))',
    ],
  ]),
]
