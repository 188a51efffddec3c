/** An operation is data: the fields of its form, and the R code that their values make. */
import type { ColumnDescriptor } from '@/core/pickers/columns'
import type { DatasetFilter } from '@/core/pickers/listed-objects'
import type { DatasetRef, SpatialObjectInfo } from '@/core/r/protocol'

/** By field id, hidden fields included. Every value is a text; an unset one is empty. */
export type ToolValues = Readonly<Record<string, string>>

export type Option = { value: string; label: string }

type FieldKind =
  | { type: 'dataset'; filter: DatasetFilter }
  | { type: 'column' | 'band'; datasetField: string; multi?: boolean }
  | { type: 'filter-conditions' | 'arrange-columns'; datasetField: string }
  | { type: 'text'; default?: string; placeholder?: string }
  | { type: 'number'; default?: string; min?: number; step?: number }
  | { type: 'select'; options: readonly Option[] }
  | { type: 'checkbox'; default: boolean }
  /** `derive` suggests a plain name, not yet R code. */
  | { type: 'output-name'; derive(values: ToolValues): string }

export type ToolField = { id: string; label: string; visibleWhen?(values: ToolValues): boolean } & FieldKind

/** What R says of an object. The CRS is null for data known to have none; only of an sf object is grouping told here. */
export type DatasetFacts = Partial<Pick<SpatialObjectInfo, 'crs' | 'isGrouped' | 'isUint32' | 'mergesGaps'>> & {
  columns?: readonly ColumnDescriptor[]
}

/** What is known of the object in a dataset field. */
export type DatasetMeta = DatasetFacts & {
  /** The R code that reaches it. */
  path: string
  /** The first class of what `dsRef` gives, as far as it is known. */
  cls: string
  isDbTbl?: boolean
  tvikProxy?: DatasetRef
  /** The plain name of the variable into which Run collects an object of a project database. */
  materializedAs?: string
  totalRows?: number | null
}

/** By field id, for the dataset fields that aren't empty. */
export type MetaByField = Readonly<Record<string, DatasetMeta>>

/** What does for data that needs none of our guards, and the R condition that tells. */
type PlainCode = { expression: string; condition: string }

export type ToolOperation = {
  id: string
  label: string
  description: string
  /** A raster is not opened in the data viewer. */
  output?: 'raster' | 'spatial' | 'table'
  fields: readonly ToolField[]
  /** The result as an R expression. Every empty value has a fallback. */
  expression(values: ToolValues, meta: MetaByField): string
  /** `whole` is `meta` as it was before rows were selected, whose copy doesn't exist yet. */
  plainly?(values: ToolValues, meta: MetaByField, whole: MetaByField): PlainCode | undefined
  /** R code that fails where the result would be wrong in silence. It runs first, unseen. */
  check?(values: ToolValues, meta: MetaByField): string | undefined
  /** A second statement, on the variable that holds the result. */
  amend?(output: string, values: ToolValues): string
  /** The columns that the result has, where its code alone doesn't tell. */
  columnsAfter?(columns: readonly ColumnDescriptor[], values: ToolValues): readonly ColumnDescriptor[]
}

export type ToolCategory = { id: string; label: string; tools: readonly ToolOperation[] }
export type ListedTool = ToolOperation & { categoryId: string; categoryLabel: string }

export const listTools = (categories: readonly ToolCategory[]): ListedTool[] =>
  categories.flatMap(({ id, label, tools }) => tools.map((tool) => ({ ...tool, categoryId: id, categoryLabel: label })))

/** The output name is an assignment target and stays as typed, so that `lst$result` works too. */
export function buildCode(tool: ToolOperation, values: ToolValues, expression: string): string {
  const output = values.out || 'result'
  const assignment = `${output} <- ${expression}`
  return tool.amend ? `${assignment}\n${tool.amend(output, values)}` : assignment
}

function initialValue(field: ToolField): string {
  if (field.type === 'select') return field.options[0]?.value ?? ''
  return 'default' in field ? String(field.default ?? '') : ''
}

export const initValues = ({ fields }: ToolOperation): ToolValues =>
  Object.fromEntries(fields.map((field) => [field.id, initialValue(field)]))

export const datasetFields = ({ fields }: ToolOperation) => fields.filter((field) => field.type === 'dataset')

/** Only a tool with one main dataset can take what a pipeline hands on. */
export const isPipeable = ({ fields }: ToolOperation) => fields.some(({ id }) => id === 'ds')
