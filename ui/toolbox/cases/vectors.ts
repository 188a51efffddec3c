/*
 * Checks the sf and geos tools against areas, lengths and coordinates that can be worked out by
 * hand. Areas are compared in hectares through `hectares`, and other conditions call sf or geos
 * directly. The same layers return in degrees, feet or without a CRS, because distances are given
 * in real units while the stored coordinates may not be in metres. A pattern in place of a
 * condition means that the tool has to stop with that message.
 */
import type { Case } from './case'

/**
 * Two squares of 8 hectares, and strips of 4 and 2 hectares. The strips cover 2 of the first
 * square and 3 of the second, so a clip leaves 2 and 3, and an erase leaves 6 and 5. The merged
 * union is 16 + 6 - 5 = 17. A plain difference handles each square with each strip apart, giving
 * four rows of 6, 7, 7 and 7.
 */
const pair = { ds1: 'squares', ds2: 'strips' }
/**
 * The results must come in the order of `list`; where a tool's order is not fixed, the cases sort
 * `ha(out)` themselves. Buffers need a wider tolerance than the default, since their edge is made
 * of straight segments.
 */
const hectares = (list: string, tolerance = 1e-6) => `near(ha(out), c(${list}), ${tolerance})`
/**
 * A radius of 100 metres gives pi times 10,000 square metres, which is pi hectares.
 */
const CIRCLE = hectares('pi', 0.01)

/**
 * With one segment to a quarter, a buffer of 100 metres is a square with a diagonal of 200, so 200
 * * 200 / 2 = 20,000 square metres, or 2 hectares. The buffer of one mile in feet is 2 * 5280 =
 * 10560 wide. `disc` has a radius of 100, so its buffer reaches 200 and covers 4 * pi hectares;
 * without `linearize` it must fail, and `/./` accepts any message that isn't empty.
 */
export const VECTOR_CASES: Case[] = [
  ['sf-buffer', { ds: 'spots_deg' }, `${hectares('pi, pi, pi', 0.01)} && sf::st_crs(out)$epsg == 4326`],
  ['sf-buffer', { ds: 'site_ft' }, 'near(sf::st_area(out), pi * (100 / 0.3048)^2, 0.01)'],
  [
    'sf-buffer',
    { ds: 'site_ft', dist: '1', units: 'miles', calccrs: 'native' },
    'near(diff(sf::st_bbox(out)[c(1, 3)]), 10560, 1e-4)',
  ],
  ['sf-buffer', { ds: 'nowhere', calccrs: 'native' }, CIRCLE],
  ['sf-buffer', { ds: 'cities' }, /too far for one UTM zone/],
  ['sf-buffer', { ds: 'cities', calccrs: 'native' }, hectares('pi, pi, pi', 0.03)],
  ['sf-buffer', { ds: 'nowhere' }, /no CRS/],
  [
    'sf-buffer',
    { ds: 'spots', linearize: 'true', nquadsegs: '1', calccrs: 'custom', calccrs_custom: ' EPSG:32617 ' },
    hectares('2, 2, 2'),
  ],
  ['sf-buffer', { ds: 'disc', linearize: 'true' }, hectares('4 * pi', 0.01)],
  ['sf-buffer', { ds: 'disc' }, /./],
  ['sf-intersection', pair, 'near(sort(ha(out)), c(1, 1, 1, 2))'],
  [
    'sf-intersection',
    { ds1: 'squares_deg', ds2: 'strips' },
    'near(sum(ha(sf::st_transform(out, 32617))), 5) && sf::st_is_longlat(out)',
  ],
  ['sf-union-dissolve', { ds: 'nc', calccrs: '5070' }, 'nrow(out) == 1 && near(ha(out), sum(ha(nc)), 1e-4)'],
  ['sf-union-merge', pair, `nrow(out) == 1 && ${hectares('17')}`],
  ['sf-difference', pair, 'near(sort(ha(out)), c(6, 7, 7, 7))'],
  ['sf-erase', pair, hectares('6, 5')],
  ['sf-clip', pair, hectares('2, 3')],
  [
    'sf-spatial-filter',
    { ds1: 'nc_m', ds2: 'three', pred: 'st_disjoint' },
    'identical(out$NAME, nc$NAME[lengths(sf::st_intersects(nc_m, three)) == 0])',
  ],
  ['sf-spatial-filter', { ds1: 'spots', ds2: 'strips', pred: 'st_within' }, 'near(out$n, c(2, 6))'],
  ['sf-spatial-join', { ds1: 'spots', ds2: 'strips' }, 'identical(out$id, c(NA, 1L, 1L))'],
  ['sf-spatial-join', { ds1: 'spots', ds2: 'strips', join: 'inner' }, 'nrow(out) == 2'],
  ['sf-centroid', { ds: 'squares' }, 'near(sf::st_coordinates(out), at(c(1, 3), 2), 1e-12)'],
  ['sf-add-area', { ds: 'strips' }, 'near(out$area, c(4e4, 2e4))'],
  ['sf-add-area', { ds: 'nc_gpkg' }, 'near(sum(out$area) / 1e6, 127000, 0.01)'],
  ['sf-add-area', { ds: 'nc_ft' }, 'near(sum(out$area) * 0.3048^2 / 1e6, 127000, 0.01)'],
  ['sf-add-area', { ds: 'stored_nc' }, 'nrow(out) == 100 && near(sum(out$area) / 1e6, 127000, 0.01)'],
  [
    'sf-add-area',
    { ds: 'disc', linearize: 'true' },
    'near(out$area, pi * 1e4, 0.01) && identical(out$geometry, disc$geometry)',
  ],
  ['sf-add-length', { ds: 'road', colname: 'in m' }, 'near(out[["in m"]][2], 500)'],
  ['sf-transform', { ds: 'spots' }, 'near(sf::st_coordinates(out)[1, ], c(-81, 36.148), 1e-4)'],
  [
    'sf-transform',
    { ds: 'spots', crs: 'EPSG:3857' },
    'near(sf::st_coordinates(out)[1, 1], -81 * pi / 180 * 6378137, 1e-4)',
  ],
  ['sf-simplify', { ds: 'road', tol: '50' }, 'near(sf::st_length(out), c(300, 500))'],
  ['sf-cast', { ds: 'mixed', geomtype: 'POLYGON' }, hectares('1, 1, 1')],
  ['sf-points-from-cols', { ds: 'xyz' }, 'near(sf::st_coordinates(out), unlist(xyz[1:2])) && sf::st_is_longlat(out)'],
  [
    'sf-points-from-cols',
    { ds: 'people', xcol: 'size', ycol: 'id' },
    'near(sf::st_coordinates(out), c(10, 20, 10, 30, 1:4))',
  ],
  ['sf-points-from-cols', { ds: 'strips', xcol: 'n', ycol: 'id' }, 'near(sf::st_coordinates(out), c(10, 20, 1, 2))'],

  ['geos-buffer', { ds: 'spots', quad_segs: '1' }, hectares('2, 2, 2')],
  ['geos-intersection', pair, hectares('2, 3')],
  [
    'geos-intersection',
    { ds1: 'nc_geos', ds2: 'three_geos' },
    'length(out) == 100 && near(sum(ha(out)), sum(ha(three)))',
  ],
  ['geos-union', { ds: 'nc_geos' }, 'length(out) == 1 && near(ha(out), sum(ha(nc_m)))'],
  ['geos-difference', pair, hectares('6, 5')],
  ['geos-centroid', { ds: 'squares' }, 'near(geos::geos_x(out), c(500100, 500300), 1e-12)'],
  ['geos-area', { ds: 'strips' }, 'identical(out, c(4e4, 2e4))'],
  ['geos-area', { ds: 'disc', linearize: 'true' }, 'near(out, pi * 1e4, 0.01)'],
  ['geos-distance', { ds1: 'squares', ds2: 'road' }, 'near(out, c(0, 600))'],
  ['geos-convex-hull', { ds: 'mixed' }, hectares('1, 3')],
  ['geos-simplify', { ds: 'road', tol: '50' }, 'near(geos::geos_length(out), c(300, 500))'],
  ['geos-make-valid', { ds: 'bow' }, hectares('2')],
  ['geos-voronoi', { ds: 'spots' }, 'length(out) == 1 && geos::geos_num_geometries(out) == 3'],
]
