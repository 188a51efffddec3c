/*
 * Checks what the renderer gets for a layer: which elements are built, how they stack, which
 * colours they take and how small an update an edit causes. Each case of the table goes through
 * layerStyle, then reversed through stackingOrder, and last through the style specification's own
 * validator. No map is opened for any of it.
 */
import { validateStyleMin } from '@maplibre/maplibre-gl-style-spec'
import { expect, test } from 'vitest'
import { numbered, withGeometry } from '@/layers/layers'
import { EMPTY_FEATURE_COLLECTION, type SpatialLayer } from '@/layers/types'
import { DEFAULT_LABEL_SETTINGS } from '@/styling/labels'
import { point, pointFeatures, pointLayer } from '../test-layers'
import { labelSourceId, layerStyle } from './layer-style'
import { featureDiff } from './source-data'
import { stackingOrder } from './stacking'

const labelSettings = { ...DEFAULT_LABEL_SETTINGS, enabled: true, field: 'No. {n}' }
const binding = { column: 'n', type: 'numeric', scale: 'reds' } as const
/**
 * Halo and border are both above zero, so that the elements left out at zero get built; the
 * bindings put colour expressions into the paint for the validator to check.
 */
const rich = {
  haloStrength: 2,
  borderWidth: 1,
  fillColorBinding: binding,
  haloColorBinding: { ...binding, type: 'categorical' },
} as const

// Polygons and lines in one layer share a single halo-line and border-line, hence one of each in
// the second case. A label field of one space counts as empty and gives no labels.
test.each<[Partial<SpatialLayer>, string]>([
  [{ geometryType: 'POINT,MultiSurface' }, 'fill border-line circle'],
  [
    { geometryType: 'LINESTRING,POLYGON,POINT', symbology: rich },
    'fill halo-line border-line fill-line halo-circle circle',
  ],
  [{ geometryType: 'POLYGON', symbology: rich, labelSettings }, 'fill halo-line border-line labels'],
  [{ geometryType: 'COMPOUNDCURVE', labelSettings: { ...labelSettings, field: ' ' } }, 'fill-line'],
  [
    { geometryType: 'LINESTRING', symbology: { ...rich, lineDash: 'dotted' }, labelSettings },
    'halo-line border-line fill-line labels',
  ],
  [{ geometryType: 'GEOMETRY' }, 'circle'],
  [{ symbology: { ...rich, pointShape: 'cross', pointSize: 1 } }, 'halo-circle symbol'],
  [
    { symbology: { fillColor: '#1a', borderColor: '#' }, labelSettings: { ...labelSettings, color: '#12345' } },
    'circle labels',
  ],
])('%j is a valid style of %s, and is stacked so', (fields, suffixes) => {
  const layer = pointLayer([], { geojson: pointFeatures([1, 2], (n) => ({ n })), ...fields })
  const layers = layerStyle(layer)
  const ids = suffixes.split(' ').map((suffix) => `${layer.id}-${suffix}`)
  expect(layers.map(({ id }) => id)).toEqual(ids)
  // Reversed first, since a sort that did nothing would otherwise pass.
  expect(stackingOrder(layers.toReversed(), [layer.id])).toEqual(ids)
  // Polygon labels refer to a second source, and the validator reports a layer whose source isn't
  // declared.
  const source = { type: 'geojson', data: EMPTY_FEATURE_COLLECTION } as const
  const sources = { [layer.id]: source, [labelSourceId(layer.id)]: source }
  expect(validateStyleMin({ version: 8, sources, layers })).toEqual([])
})

test('while a colour is typed, the last complete one is drawn', () => {
  const layer = pointLayer([1])
  // The order matters: '#1a' comes before any complete colour and falls back to the layer's own,
  // while '#1a2' follows a six-digit one, which stays.
  const drawn = ['#1a', '#1a2b3c', '#1a2'].map(
    (fillColor) => layerStyle({ ...layer, symbology: { fillColor } })[0]?.paint,
  )
  expect(drawn).toMatchObject([layer.color, '#1a2b3c', '#1a2b3c'].map((color) => ({ 'circle-color': color })))
})

test('overlays lie above the layers in list order, and the basemap is left alone', () => {
  // Neither sel-z nor sel-a ends in a known suffix, so they rank equal and keep the order given
  // here.
  const drawn = [
    { id: 'water', source: 'tiles', metadata: { 'tervik:basemap': true } },
    { id: 'sel-z', source: 'selection-highlight' },
    { id: 'sel-a', source: 'selection-highlight' },
    { id: 'drawing-vertices', source: 'drawing-draft' },
    { id: 'b-fill', source: 'b' },
    { id: 'a-raster', source: 'a' },
  ]
  expect(stackingOrder(drawn, ['a', 'b'])).toEqual(['a-raster', 'b-fill', 'drawing-vertices', 'sel-z', 'sel-a'])
})

test('an edit sends one feature to the renderer, a deletion at the top all of them', () => {
  const layer = pointLayer([1, 2, 3, 4, 5])
  const diffTo = ({ geojson }: Pick<SpatialLayer, 'geojson'>) => featureDiff(layer.geojson, geojson)
  // The changed feature is both removed and added under its id. One change is within the limit of
  // 2.5, half of the five features.
  expect(diffTo(withGeometry(layer, 2, point(9)))).toMatchObject({ remove: [2], add: [{ id: 2, geometry: point(9) }] })
  expect(diffTo(withGeometry(layer, 2, null))).toEqual({ remove: [2], add: [] })
  // Features are compared by position, so dropping the first shifts the rest: five gone and four
  // come, both above 2.5.
  expect(diffTo({ geojson: numbered(layer.geojson.features.slice(1)) })).toBeNull()
})
