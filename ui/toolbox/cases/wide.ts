/*
 * Tries overlays, buffers, reprojection and raster tools on layers where one flat projection may
 * tear or lose shapes. Several cases put the same question with a layer in another CRS and expect
 * the same answer, so the result must not depend on how the source is stored. Some compare ids
 * with an overlay redone in R, others the extent before and after. Where the data can't fit the
 * projection, an error is expected instead. One clip also checks that `sf_use_s2()` is still on
 * afterwards, since that setting is shared by the whole R session.
 */
import type { Case } from './case'

/**
 * `overlay` completes the name of an sf function, so `intersection` calls `sf::st_intersection`.
 * The expected ids come from `stops` even when the form uses `stops_m` or calculates in 5070, and
 * `identical` also demands the same order and number of rows.
 */
const stops = (overlay: string) => `identical(out$id, in_degrees(sf::st_${overlay}, stops, lands)$id)`
/**
 * The lands are merged first because `st_difference` works pair by pair and would return a stop
 * once for each land that it lies outside. Setting the CRS to NA leaves the coordinates alone but
 * makes sf merge them as flat numbers, not on the sphere.
 */
const ERASED = 'identical(out$id, in_degrees(sf::st_difference, stops, sf::st_union(sf::st_set_crs(lands, NA)))$id)'

/** Layers that reach round the world, or across 180 degrees. */
export const WIDE_CASES: Case[] = [
  ['sf-intersection', { ds1: 'stops', ds2: 'lands' }, stops('intersection')],
  ['sf-intersection', { ds1: 'stops_m', ds2: 'lands' }, stops('intersection')],
  ['sf-intersection', { ds1: 'stops', ds2: 'lands', calccrs: '5070' }, stops('intersection')],
  ['sf-intersection', { ds1: 'some_seats', ds2: 'nc_z' }, 'identical(out$NAME, out$NAME.1) && nrow(out) == 40'],
  ['sf-erase', { ds1: 'stops', ds2: 'lands' }, ERASED],
  ['sf-erase', { ds1: 'stops_m', ds2: 'lands' }, ERASED],
  ['sf-erase', { ds1: 'squares', ds2: 'fiji' }, 'identical(unlist(sf::st_equals(out, shapes)), 1:2)'],
  ['sf-difference', { ds1: 'squares', ds2: 'fiji' }, 'identical(unlist(sf::st_equals(out, shapes)), 1:2)'],
  ['sf-clip', { ds1: 'lands', ds2: 'world_grid' }, 'near(extent(out), extent(lands)) && sf::sf_use_s2()'],
  ['sf-clip', { ds1: 'fiji_m', ds2: 'lands' }, 'near(extent(out), extent(fiji_m))'],
  ['sf-clip', { ds1: 'lands', ds2: 'fiji_m' }, 'near(extent(out), 12) && near(sf::st_bbox(out)[1], -180)'],
  ['sf-clip', { ds1: 'lands', ds2: 'fiji_unsplit' }, 'near(extent(out), 12)'],
  ['sf-clip', { ds1: 'stations', ds2: 'world_box' }, 'identical(out$id, 1:60)'],
  ['sf-clip', { ds1: 'stations', ds2: 'arctic' }, 'identical(out$id, 25:60)'],
  [
    'sf-clip',
    { ds1: 'stations', ds2: 'lands_robin' },
    'identical(out$id, in_degrees(sf::st_intersection, stations, sf::st_union(sf::st_set_crs(lands, NA)))$id)',
  ],
  ['sf-transform', { ds: 'lands_robin' }, 'near(extent(out), extent(lands))'],
  ['sf-transform', { ds: 'lands_arctic' }, 'near(extent(out), extent(lands))'],
  ['sf-transform', { ds: 'lands_paris' }, 'near(extent(out), extent(lands))'],
  ['sf-union-dissolve', { ds: 'lands' }, 'near(extent(out), extent(lands))'],
  [
    'sf-union-dissolve',
    { ds: 'lands', calccrs: 'custom', calccrs_custom: '+proj=ortho' },
    /\+proj=ortho .*can't hold all of the data/,
  ],
  ['sf-union-merge', { ds1: 'squares_deg', ds2: 'lands' }, 'near(extent(out), extent(lands))'],
  ['sf-union-merge', { ds1: 'squares', ds2: 'lands' }, /can't hold all of the data/],
  ['sf-centroid', { ds: 'lands' }, 'near(sf::st_coordinates(out)[7, ], c(179, -17.5), 1e-3)'],
  ['sf-buffer', { ds: 'overseas' }, /choose a projected CRS made for its region/],
  ['sf-buffer', { ds: 'fiji', dist: '100', units: 'kilometers' }, 'extent(out) < 40'],
  // The westernmost stops lie 20 degrees off the zone's meridian.
  [
    'sf-buffer',
    { ds: 'far_stops', dist: '1', units: 'kilometers' },
    'all(abs(as.numeric(sf::st_distance(far_stops, sf::st_boundary(out), by_element = TRUE)) / 1000 - 0.97) < 0.035)',
  ],
  ['raster-crop', { r: 'usa', v: 'fiji' }, /None of the features comes near the raster/],
  [
    'raster-mask',
    { r: 'usa', v: 'lands' },
    'identical(!is.na(cells(out)), lengths(in_degrees(sf::st_intersects, usa_cells, lands)) > 0)',
  ],
  [
    'raster-zonal-stats',
    { r: 'usa', zones: 'lands', fun: 'sum' },
    'near(replace(out$v, is.na(out$v), 0), lengths(in_degrees(sf::st_intersects, lands, usa_centres)))',
  ],
  ['raster-zonal-stats', { r: 'usa', zones: 'fiji' }, 'nrow(out) == 1 && is.na(out$v)'],
  ['raster-mask', { r: 'usa', v: 'fiji', inverse: 'true' }, 'near(cells(out), cells(usa))'],
]
