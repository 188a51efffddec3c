/** Asks R what a script must know of the layers' objects. */
import { useCallback, useMemo, useState } from 'react'
import { useAnswer } from '@/core/components/use-answer'
import { lookUpColumns } from '@/core/pickers/columns'
import { rClient } from '@/core/r/client'
import { fetchEnvironments } from '@/core/r/environments'
import type { Bbox } from '@/core/r/protocol'
import { settled } from '@/core/r/run'
import { layerAccessPath } from '@/layers/layers'
import { useSpatialStore } from '@/layers/spatial-store'
import type { LayerTileSource, SpatialLayer } from '@/layers/types'
import { drawnSymbology } from '@/styling/drawn-colors'
import type { FactsByLayer, LayerFacts } from './code/params'

/**
 * Both requests run side by side. The environments are fetched only if some layer has a
 * `tileSource`, because only `databaseFacts` uses them.
 */
async function askForObjects(layers: readonly SpatialLayer[]) {
  const [listing, environments] = await Promise.all([
    settled(rClient.listSpatialObjects()),
    layers.some(({ tileSource }) => tileSource) ? fetchEnvironments({ inBackground: true }) : null,
  ])
  // Flattens the environments to the objects that have a `tvikProxy`, each with the name of its
  // environment, so that one search finds a variable and where it lives.
  const variables = (environments ?? []).flatMap(({ name: envName, objects }) =>
    objects.flatMap(({ name, tvikProxy }) => (tvikProxy ? { name, envName, proxy: tvikProxy } : [])),
  )
  // A failed listing counts as an empty one: memory layers then get no facts, but the rest goes
  // on.
  return { spatial: listing.success ? listing.objects : [], variables }
}

/**
 * The type of the column that the drawn fill colour is bound to. The default also applies when
 * undefined is passed, as for a database layer without a matching variable, so the layer's own
 * `envName` steps in.
 */
async function boundClass(layer: SpatialLayer, envName = layer.envName): Promise<string | undefined> {
  const column = drawnSymbology(layer).fillColorBinding?.column
  if (column === undefined) return undefined
  // Reached only with a bound column, so layers in a plain colour cost no lookup.
  const columns = await lookUpColumns({ accessPath: layerAccessPath(layer), envName })
  return columns.find(({ name }) => name === column)?.type
}

type Objects = Awaited<ReturnType<typeof askForObjects>>

/**
 * Name and environment must both match, as two environments can hold objects of the same name.
 * Gives undefined when R doesn't list the object.
 */
function memoryFacts({ name, envName }: SpatialLayer, { spatial }: Objects): LayerFacts | undefined {
  const object = spatial.find((listed) => listed.name === name && listed.envName === envName)
  return object && { class: object.class, hasCrs: object.crs !== null, hasCurves: !!object.hasCurves }
}

async function databaseFacts(name: string, source: LayerTileSource, { variables }: Objects, bbox: Bbox | null) {
  const dataset = { handle: source.handle, name: source.name }
  // A variable of the right name isn't enough: it must also point to the same handle and dataset,
  // or it could be another object that took over the name.
  const variable = variables.find(
    ({ proxy, ...found }) => found.name === name && proxy.handle === dataset.handle && proxy.name === dataset.name,
  )
  // The map holds only the features in view, and the box is often larger.
  const tile = await settled(
    rClient.datasetSpatialTile(dataset, { bbox: bbox ?? [-180, -90, 180, 90], zoom: 0, limit: 1 }),
  )
  // Without a matching variable the class is taken as `sf` and `envName` stays undefined.
  // `isEmpty` and `hasCurves` are true only on an answer that shows it; a failed request leaves
  // both false, so failure isn't mistaken for an empty box.
  return {
    class: variable?.proxy.kind === 'geos' ? 'geos_geometry' : 'sf',
    envName: variable?.envName,
    hasCrs: !!source.crs,
    hasCurves: tile.success && !!tile.hasCurves,
    isEmpty: tile.success && tile.geojson.features.length === 0,
  }
}

async function learnFacts(
  layers: readonly SpatialLayer[],
  asked: Promise<Objects>,
  box: Bbox | null,
): Promise<FactsByLayer> {
  // Every call awaits the same promise, so a new box reuses the listing and repeats only what is
  // asked per layer.
  const objects = await asked
  const entries = layers.map(async (layer) => {
    const { id, name, tileSource } = layer
    const known = tileSource ? await databaseFacts(name, tileSource, objects, box) : memoryFacts(layer, objects)
    // A layer that R doesn't know keeps its key with the value undefined, and its bound column
    // isn't looked up.
    return [id, known && { ...known, boundClass: await boundClass(layer, known.envName) }] as const
  })
  return Object.fromEntries(await Promise.all(entries))
}

/**
 * One shared object, so `facts` keeps its identity between renders while there is no answer.
 */
const NONE: FactsByLayer = {}

/**
 * The objects are listed once, and database layers asked again for each new box. `facts` is empty until R has
 * answered; code that is to run waits for `whenKnown`.
 */
export function useLayerFacts(box: Bbox | null) {
  // Taken once, when the component mounts. Layers changed later aren't seen until it mounts again,
  // which keeps `layers` and `objects` in step.
  const [layers] = useState(() => useSpatialStore.getState().layers)
  const [objects] = useState(() => askForObjects(layers))
  // The box is compared by identity, so callers must pass the same array while it is unchanged; a
  // fresh one on each render would ask R again each time.
  const whenKnown = useMemo(() => learnFacts(layers, objects, box), [layers, objects, box])
  const facts = useAnswer(useCallback(() => whenKnown, [whenKnown]))
  return { facts: facts ?? NONE, whenKnown }
}
