/** From a filled-in form of the toolbox to the code that is shown, copied and run. */
import { selKey } from '@/core/object-key'
import { type ListedObject, listedObjects } from '@/core/pickers/listed-objects'
import { isAccessPath, qualifiedPath, rName } from '@/core/r/code'
import { errorMessage } from '@/core/r/errors'
import type { Guarded } from '@/core/r/plainest'
import type { EnvironmentListing } from '@/core/r/protocol'
import { missingValue } from './conditions'
import {
  buildCode,
  type DatasetMeta,
  datasetFields,
  isPipeable,
  type MetaByField,
  type ToolOperation,
  type ToolValues,
} from './model'
import { IN_PLACE } from './operations/fields'
import { dsRef } from './operations/r-text'
import { chainCode, makeStep, NOT_PIPED, predictColumns, type ToolPipeline } from './pipeline'
import { type DatasetSelection, sliceSelectionLine } from './selected-rows'
import type { Session } from './session'

export type FormState = {
  values: ToolValues
  /** Null while the output name is derived. */
  typedOutput: string | null
  /** The dataset fields whose selected rows are not to be used. */
  unticked: readonly string[]
}

/** A dataset field that isn't empty. */
export type ToolInput = {
  field: string
  name: string
  listed: ListedObject | undefined
  meta: DatasetMeta
  /** What is selected of the object, and that again as `rows` when the tool is to use it. */
  selection?: DatasetSelection
  rows?: DatasetSelection
}

export type Plan = {
  inputs: readonly ToolInput[]
  /** As the output field shows it. */
  output: string
  /** The lines that copy selected rows, and then the tool's own code. */
  prelude: readonly string[]
  body: string
  /** The body for data that needs none of our guards. */
  plain?: { body: string; condition: string }
  /** The tool's own `check`. */
  check?: string
  /** Why it can't run: there is no code, or a condition still waits for its value. */
  refusal?: string
  /** The pipeline as "Pipe →" would leave it; nothing while there is no step to add. */
  piped?: ToolPipeline
}

export const codeOf = ({ prelude, body }: Plan) => prelude.reduceRight((code, line) => `${line}\n${code}`, body)

export function guardedCodeOf(plan: Plan): string | Guarded {
  const { plain } = plan
  if (!plain) return codeOf(plan)
  return { guarded: codeOf(plan), plain: codeOf({ ...plan, body: plain.body }), condition: plain.condition }
}

export const chosenObjects = (tool: ToolOperation, values: ToolValues) => (environments: EnvironmentListing) =>
  datasetFields(tool).flatMap(({ id }) => listedObjects(environments).get(values[id] ?? '') ?? [])

const COLLECTED_CLASSES: Record<string, string> = { sf: 'sf', geos: 'geos_geometry' }

export const isStoredLayer = (listed: ListedObject | undefined) =>
  (listed?.object.tvikProxy?.kind ?? '') in COLLECTED_CLASSES

export function describe(name: string, listed: ListedObject | undefined, session: Session): DatasetMeta {
  if (!listed) return { path: name, cls: '' }
  const { class: cls, tvikProxy: proxy } = listed.object
  const path = qualifiedPath(listed.accessPath, listed.envName)
  const meta = { path, cls, isDbTbl: cls === 'tbl_dbi', totalRows: listed.object.dim?.[0], ...session.factsOf(listed) }
  if (!proxy || proxy.kind === 'raster') return meta
  const tvikProxy = { handle: proxy.handle, name: proxy.name }
  return { ...meta, cls: COLLECTED_CLASSES[proxy.kind] ?? 'data.frame', tvikProxy, materializedAs: `${name}_local` }
}

/** The grid's rows go first. The map knows a database layer by its keys, and under no environment. */
function selectionOf(listed: ListedObject, { selections }: Session): DatasetSelection | undefined {
  const { accessPath, envName, object } = listed
  const total = object.dim?.[0] ?? null
  const [rows, keys] = [selections[selKey(accessPath, envName)], selections[selKey(accessPath, '')]]
  if (rows?.length) return { indices: rows, total }
  if (!keys?.length || !isStoredLayer(listed)) return undefined
  return { indices: keys, keyColumn: object.tvikProxy?.pkColumn ?? '_tvik_rowid', total }
}

function inputsOf(tool: ToolOperation, { values, unticked }: FormState, session: Session): ToolInput[] {
  return datasetFields(tool).flatMap(({ id, filter }) => {
    const name = values[id]
    if (!name) return []
    const listed = listedObjects(session.environments).get(name)
    const selection = listed && filter !== 'raster' ? selectionOf(listed, session) : undefined
    const rows = unticked.includes(id) ? undefined : selection
    return [{ field: id, name, listed, meta: describe(name, listed, session), selection, rows }]
  })
}

const derive = ({ fields }: ToolOperation, values: ToolValues) =>
  fields.find((field) => field.type === 'output-name')?.derive(values) ?? ''

const worksInPlace = ({ fields }: ToolOperation, values: ToolValues) => Boolean(values.ds) && fields.includes(IN_PLACE)

/** Only a tool that works in place replaces its input, and only with all of its rows, in memory, and on its own. */
function outputName(
  tool: ToolOperation,
  form: FormState,
  main: ToolInput | undefined,
  startsPipeline: boolean,
): string {
  if (form.typedOutput !== null) return form.typedOutput
  const derived = derive(tool, form.values)
  if (!main || !worksInPlace(tool, form.values)) {
    // Masking `elev` with `elev_mask` must leave the mask alone.
    const isInput = datasetFields(tool).some(({ id }) => form.values[id] === derived)
    return derived && rName(isInput ? `${derived}_result` : derived)
  }
  if (main.rows || main.meta.isDbTbl || startsPipeline) return rName(`${derived}_result`)
  return main.listed ? rName(derived) : derived
}

/** A typed output name gives way to the derived one, unless that would aim the tool at its own input. */
export function withValue(tool: ToolOperation, form: FormState, id: string, text: string): FormState {
  if (id === 'out') return { ...form, typedOutput: text }
  const values = { ...form.values, [id]: text }
  const typedOutput = worksInPlace(tool, values) ? form.typedOutput || null : null
  return { values, typedOutput, unticked: form.unticked.filter((field) => field !== id) }
}

/** The copy must not replace anything that the form names. */
function nameOfCopy(name: string, { values }: FormState): string {
  const named = Object.values(values).join('\n')
  let copy = `${name}_selected`
  for (let number = 2; named.includes(copy); number++) copy = `${name}_selected_${number}`
  return copy
}

/** The fields' datasets, each with selected rows replaced by their copy, and the lines that make these copies. */
function withSelections(inputs: readonly ToolInput[], form: FormState): { meta: MetaByField; prelude: string[] } {
  const lines = new Map<string, string>()
  const entries = inputs.map(({ field, name, meta, rows }): [string, DatasetMeta] => {
    if (!rows) return [field, meta]
    const copy = nameOfCopy(name, form)
    lines.set(copy, sliceSelectionLine(copy, dsRef({}, { ds: meta }), meta, rows))
    return [
      field,
      { path: rName(copy), cls: meta.cls, columns: meta.columns, crs: meta.crs, isGrouped: meta.isGrouped },
    ]
  })
  return { meta: Object.fromEntries(entries), prelude: [...lines.values()] }
}

/** Only of data in memory can R be asked beforehand, and only by its name: a field may hold any code, half typed. */
function plainBody(tool: ToolOperation, values: ToolValues, meta: MetaByField, inputs: readonly ToolInput[]) {
  if (inputs.some(({ meta: { path, isDbTbl } }) => isDbTbl || !isAccessPath(path))) return undefined
  const whole = Object.fromEntries(inputs.map((input) => [input.field, input.meta]))
  const plain = tool.plainly?.(values, meta, whole)
  return plain && { body: buildCode(tool, values, plain.expression), condition: plain.condition }
}

export function planTool(tool: ToolOperation, form: FormState, pipeline: ToolPipeline | null, session: Session): Plan {
  const inputs = inputsOf(tool, form, session)
  const main = inputs.find(({ field }) => field === 'ds')
  const output = pipeline?.finalOutputName ?? outputName(tool, form, main, false)
  const refused = (refusal: string): Plan => ({ inputs, output, prelude: [], body: '', refusal })
  if (pipeline && !isPipeable(tool))
    return refused(`${tool.label} can't be a step of a pipeline. Clear the pipeline to run it.`)

  const { meta, prelude } = withSelections(inputs, form)
  const values: ToolValues = { ...form.values, out: output }
  try {
    const { steps: before, isComplete } = pipeline ?? NOT_PIPED
    const finalOutputName = pipeline?.finalOutputName ?? (outputName(tool, form, main, true) || 'result')
    const step = () => makeStep(tool, { ...values, out: finalOutputName }, meta, before)
    const steps = isComplete || !main ? before : [...before, step()]
    const body = pipeline
      ? `${output} <- ${chainCode(dsRef(values, meta), steps)}`
      : buildCode(tool, values, tool.expression(values, meta))
    const plan = {
      inputs,
      output,
      prelude,
      body,
      plain: pipeline ? undefined : plainBody(tool, values, meta, inputs),
      check: tool.check?.(values, meta),
    }
    if (isComplete || !main) return plan
    const refusal = missingValue(values.conds, predictColumns(before, main.meta.columns ?? []))
    if (refusal) return { ...plan, refusal }
    return { ...plan, piped: { steps, isComplete: true, initialDs: main.name, finalOutputName } }
  } catch (failure) {
    return refused(errorMessage(failure))
  }
}
