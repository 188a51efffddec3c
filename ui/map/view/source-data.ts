import type { Feature } from 'geojson'
import type { GeoJSONSource, GeoJSONSourceDiff } from 'maplibre-gl'
import { drawnShape } from '@/layers/features'
import type { LayerFeature, LayerFeatures } from '@/layers/types'
import { drawnAttributes } from '@/styling/drawn-columns'

/** Beyond this many changed features, sending the whole collection is quicker. */
const MAX_DIFF = 200

const hasGeometry = (feature: LayerFeature): feature is Feature => feature.geometry !== null

/** Most can be handed over as they are, and copying hundreds of thousands would show. */
const drawable = (features: readonly LayerFeature[]): Feature[] =>
  features.filter(hasGeometry).map((feature) => {
    const geometry = drawnShape(feature.geometry)
    const properties = drawnAttributes(feature.properties ?? {})
    const isSame = geometry === feature.geometry && properties === feature.properties
    return isSame ? feature : { ...feature, geometry, properties }
  })

/** The update from one collection to the next, found by identity; null when too much has changed. */
export function featureDiff(before: LayerFeatures, after: LayerFeatures): GeoJSONSourceDiff | null {
  const gone = before.features.filter((feature, i) => feature !== after.features[i])
  const come = after.features.filter((feature, i) => feature !== before.features[i])
  if (Math.max(gone.length, come.length) > Math.min(MAX_DIFF, before.features.length / 2)) return null
  return { remove: [...new Set([...gone, ...come].flatMap(({ id }) => id ?? []))], add: drawable(come) }
}

const shown = new WeakMap<GeoJSONSource, LayerFeatures>()

/** Hands the renderer what it doesn't have yet: nothing after a restyle, one feature after an edit. */
export function showFeatures(source: GeoJSONSource, geojson: LayerFeatures): void {
  const before = shown.get(source)
  if (before === geojson) return
  shown.set(source, geojson)
  const diff = before && featureDiff(before, geojson)
  void (diff
    ? source.updateData(diff)
    : source.setData({ type: 'FeatureCollection', features: drawable(geojson.features) }))
}
