/** Reading SDMX-JSON data messages, in which every value is an index into its dimension's codes. */
import { elements, member } from '@/core/records'
import type { PreviewRow } from '../web/contract'
import { objectAt, objectsAt, textAt } from './replies'

export type Dimension = { id: string; name: string; codes: string[] }

/**
 * Looks at the id alone, so it also matches WORKTIME; callers have to check the level of the
 * dimension themselves.
 */
export const isTimeDim = ({ id }: Dimension): boolean => /time|period/i.test(id)

/** Each version of the format has moved its parts. */
const bodyOf = (message: unknown) => member(message, 'data') ?? message

export function dimsOf(message: unknown, level: 'series' | 'observation'): Dimension[] {
  const body = bodyOf(message)
  // Either one `structure` or a list of `structures`, of which the first is read.
  const structure = member(body, 'structure') ?? elements(member(body, 'structures'))[0]
  return objectsAt(structure, 'dimensions', level).map((dimension) => ({
    id: textAt(dimension, 'id'),
    name: textAt(dimension, 'name'),
    codes: elements(dimension.values).map((value) => textAt(value, 'id')),
  }))
}

/**
 * The keys are indices joined by colons, as in "0:2"; only the first data set is read.
 */
export function seriesOf(message: unknown): [key: string, series: unknown][] {
  return Object.entries(objectAt(objectsAt(bodyOf(message), 'dataSets')[0], 'series'))
}

/**
 * Places in the key follow the order of `dimensions`: with codes [A, M] and [X, Y, Z], "0:2" gives
 * A and Z. A missing or unknown index gives undefined.
 */
function codesAt(key: string, dimensions: Dimension[]): PreviewRow {
  const indices = key.split(':')
  return Object.fromEntries(dimensions.map(({ id, codes }, i) => [id, codes[Number(indices[i])]]))
}

/** One row for each observation. */
export function flatten(message: unknown): PreviewRow[] {
  // An observation that is a list has its value first; the rest is dropped.
  const [seriesDims, observationDims] = [dimsOf(message, 'series'), dimsOf(message, 'observation')]
  return seriesOf(message).flatMap(([seriesKey, series]) => {
    const codes = codesAt(seriesKey, seriesDims)
    return Object.entries(objectAt(series, 'observations')).map(([key, observation]) => ({
      ...codes,
      ...codesAt(key, observationDims),
      OBS_VALUE: Array.isArray(observation) ? observation[0] : observation,
    }))
  })
}
