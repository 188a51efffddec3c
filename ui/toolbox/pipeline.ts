/** Tools chained by R's pipe: how a tool becomes a step, and which columns the steps leave. */
import type { ColumnDescriptor } from '@/core/pickers/columns'
import type { DatasetMeta, MetaByField, ToolOperation, ToolValues } from './model'

type Columns = readonly ColumnDescriptor[]

/** `pipeStep` is the tool's code as it stands after a pipe. */
export type PipeStep = { toolLabel: string; pipeStep: string; columnsAfter(columns: Columns): Columns }

/** Complete while the form still shows the last step as it was piped, so that Run doesn't apply that step twice. */
export type PipedSteps = { steps: readonly PipeStep[]; isComplete: boolean }

export const NOT_PIPED: PipedSteps = { steps: [], isComplete: false }

/** `initialDs` is the dataset field's text. */
export type ToolPipeline = PipedSteps & { initialDs: string; finalOutputName: string }

const PIPED = '.x'
const EVERY_PIPED = /(?<![\w.])\.x(?![\w.])/g
const PIPED_FIRST = /^([\w.:]+\()(\s*)\.x(?:,\s*|(?=\s*\)))/

/** The pipe fills only the first argument of a call. Code that wants the data elsewhere becomes a function. */
function toPipeStep(call: string): string {
  const takesItFirst = call.match(EVERY_PIPED)?.length === 1 && PIPED_FIRST.test(call)
  return takesItFirst ? call.replace(PIPED_FIRST, '$1$2') : `(\\(${PIPED}) ${call})()`
}

/** What the step after `steps` gets, given what they start from. */
function pipedMeta(start: DatasetMeta | undefined, steps: readonly PipeStep[]): DatasetMeta {
  const { cls = '', crs, isGrouped, columns = [] } = start ?? {}
  return { path: PIPED, cls, crs, isGrouped, columns: predictColumns(steps, columns) }
}

export function makeStep(
  tool: ToolOperation,
  values: ToolValues,
  meta: MetaByField,
  before: readonly PipeStep[],
): PipeStep {
  const call = tool.expression(values, { ...meta, ds: pipedMeta(meta.ds, before) })
  return {
    toolLabel: tool.label,
    pipeStep: toPipeStep(call),
    columnsAfter: (columns) => tool.columnsAfter?.(columns, values) ?? columnsByCode(call, columns),
  }
}

export const chainCode = (start: string, steps: readonly PipeStep[]) =>
  [start, ...steps.map(({ pipeStep }) => pipeStep)].join(' |>\n  ')

/** The arguments of a call, split at those commas that stand outside strings, names and brackets. */
function argumentsOf(call: string): string[] {
  const inside = call.slice(call.indexOf('(') + 1, call.lastIndexOf(')'))
  const pieces: string[] = []
  let [depth, start] = [0, 0]
  for (const { 0: token, index } of inside.matchAll(/(["'`])(?:\\.|(?!\1)[^\\])*\1|[()[\]{},]/g)) {
    if ('([{'.includes(token)) depth++
    else if (')]}'.includes(token)) depth--
    else if (token === ',' && depth === 0) {
      pieces.push(inside.slice(start, index))
      start = index + 1
    }
  }
  return [...pieces, inside.slice(start)].map((piece) => piece.trim()).filter(Boolean)
}

const plainName = (symbol: string) => (symbol.startsWith('`') ? symbol.slice(1, -1).replace(/\\(.)/g, '$1') : symbol)

/** `name = value` as its two halves; nothing for an argument without a name. */
function named(argument: string): [name: string, value: string][] {
  const [, name, value = ''] = /^(`(?:\\.|[^`\\])+`|[\w.]+)\s*=(?!=)\s*(.*)$/s.exec(argument) ?? []
  return name ? [[plainName(name), value]] : []
}

/** What `code` calls, when it is one call and no more. */
function calledFunction(code: string): string {
  const withoutTexts = code.replace(/(["'`])(?:\\.|(?!\1)[^\\])*\1/g, '')
  const shorter = withoutTexts.replace(/\([^()]*\)/g, '')
  return shorter === code ? code : calledFunction(shorter)
}

/** Filters and casts write other code for each type, so it is worth knowing ahead. */
function typeOf(value: string): string {
  const name = calledFunction(value)
  if (name === 'factor') return name
  if (/^(gsub|toupper|tolower|trimws|paste0?)$/.test(name)) return 'character'
  const [, type] = (name === 'tervik_convert' ? /"(\w+)"(?:, unreadable = NA)?\)$/ : /^as\.(\w+)\(/).exec(value) ?? []
  return type && /^(tervik_convert|as\.\w+)$/.test(name) ? type : 'unknown'
}

const EFFECTS: Record<string, (columns: Columns, args: string[]) => Columns> = {
  mutate(columns, args) {
    const made = args.flatMap(named).map(([name, value]) => ({ name, type: typeOf(value) }))
    return [...new Map([...columns, ...made].map((column) => [column.name, column])).values()]
  },
  select(columns, args) {
    const [first] = args
    if (!first) return columns
    if (first.startsWith('-c(')) {
      const removed = argumentsOf(first).map(plainName)
      return columns.filter(({ name }) => !removed.includes(name))
    }
    return args.map(plainName).map((name) => columns.find((known) => known.name === name) ?? { name, type: 'unknown' })
  },
  rename(columns, args) {
    const newNames = new Map(args.flatMap(named).map(([name, old]) => [plainName(old), name]))
    return columns.map(({ name, type }) => ({ name: newNames.get(name) ?? name, type }))
  },
}

function columnsByCode(call: string, columns: Columns): Columns {
  const effect = EFFECTS[/^dplyr::(\w+)\(/.exec(call)?.[1] ?? '']
  return effect ? effect(columns, argumentsOf(call).slice(1)) : columns
}

/** The columns after the steps, as far as can be told without running them. */
export const predictColumns = (steps: readonly PipeStep[], base: Columns) =>
  steps.reduce((columns, { columnsAfter }) => columnsAfter(columns), base)
