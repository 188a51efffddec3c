/** From a filled-in form of Select by Query to the expression that keeps the rows. */
import { listedObjects, type ObjectAddress } from '@/core/pickers/listed-objects'
import { GLOBAL_ENV } from '@/core/r/code'
import { errorMessage } from '@/core/r/errors'
import { missingValue } from './conditions'
import { type DatasetMeta, datasetFields, type ToolOperation, type ToolValues } from './model'
import { chainCode, makeStep, type PipedSteps, predictColumns } from './pipeline'
import { describe, isStoredLayer } from './plan'
import type { Session } from './session'

export type QuerySource = ObjectAddress & { cls: string }

function secondInput(name: string, source: QuerySource, session: Session): DatasetMeta {
  const listed = listedObjects(session.environments).get(name)
  const { path, cls, isDbTbl } = describe(name, listed, session)
  // The query sees the source's environment first, and there a namesake would hide a global object.
  const mayBeHidden = listed?.envName === GLOBAL_ENV && source.envName !== GLOBAL_ENV
  const reached = mayBeHidden ? `${GLOBAL_ENV}$${path}` : path
  return isStoredLayer(listed) ? { path: `tvik_materialize(${reached})`, cls } : { path: reached, cls, isDbTbl }
}

export function planQuery(
  tool: ToolOperation,
  typed: ToolValues,
  source: QuerySource,
  { steps: before, isComplete }: PipedSteps,
  session: Session,
): { piped?: PipedSteps; code: string; refusal?: string } {
  if (isComplete) return { code: chainCode(source.accessPath, before) }
  const values: ToolValues = { ...typed, ds: source.accessPath }
  // The route binds the access path itself, to a copy in memory. Bare geometries become a layer there.
  const cls = /^(sf|geos_geometry)/.test(source.cls) ? 'sf' : source.cls
  const meta: Record<string, DatasetMeta> = { ds: { path: source.accessPath, cls, ...session.factsOf(source) } }
  for (const { id } of datasetFields(tool)) {
    const name = values[id]
    if (name && id !== 'ds') meta[id] = secondInput(name, source, session)
  }
  try {
    const steps = [...before, makeStep(tool, values, meta, before)]
    const code = before.length > 0 ? chainCode(source.accessPath, steps) : tool.expression(values, meta)
    const refusal = missingValue(values.conds, predictColumns(before, meta.ds?.columns ?? []))
    if (refusal) return { code, refusal }
    return { piped: { steps, isComplete: true }, code }
  } catch (failure) {
    return { code: '', refusal: errorMessage(failure) }
  }
}
