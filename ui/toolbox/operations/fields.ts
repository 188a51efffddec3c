/** Short ways to write the fields of the catalogue's tables. */
import type { DatasetFilter } from '@/core/pickers/listed-objects'
import type { ToolField, ToolOperation, ToolValues } from '../model'

export const dataset = (id: string, label: string, filter: DatasetFilter = 'any'): ToolField => ({
  id,
  label,
  type: 'dataset',
  filter,
})

export const column = (id: string, label: string, datasetField = 'ds'): ToolField => ({
  id,
  label,
  type: 'column',
  datasetField,
})

export const columns = (id: string, label: string): ToolField => ({
  id,
  label,
  type: 'column',
  datasetField: 'ds',
  multi: true,
})

export const text = (id: string, label: string, placeholder?: string, initial?: string): ToolField => ({
  id,
  label,
  type: 'text',
  placeholder,
  default: initial,
})

export const number = (id: string, label: string, initial = '', min?: number, step?: number): ToolField => ({
  id,
  label,
  type: 'number',
  default: initial,
  min,
  step,
})

export const checkbox = (id: string, label: string, initial = false): ToolField => ({
  id,
  label,
  type: 'checkbox',
  default: initial,
})

/** `labels` by value; the form starts on the first. */
export function select(id: string, label: string, labels: Record<string, string>): ToolField {
  return { id, label, type: 'select', options: Object.entries(labels).map(([value, label]) => ({ value, label })) }
}

/** The output name: the value of the field `source` and a suffix. Without a suffix the tool works in place. */
export const output = (suffix: string | ((values: ToolValues) => string), source = 'ds'): ToolField => ({
  id: 'out',
  label: 'Output Name',
  type: 'output-name',
  derive: (values) => (values[source] ? values[source] + (typeof suffix === 'string' ? suffix : suffix(values)) : ''),
})

/** `field`, shown only while the field `id` has one of these values. */
export const when = (id: string, wanted: string | readonly string[], field: ToolField): ToolField => ({
  ...field,
  visibleWhen: (values) => [wanted].flat().includes(values[id] ?? ''),
})

export const DS = dataset('ds', 'Dataset')
export const IN_PLACE = output('')
export const CONDITIONS: ToolField = { id: 'conds', label: 'Conditions', type: 'filter-conditions', datasetField: 'ds' }
export const LINEARIZE_FIELD = checkbox('linearize', 'Linearize curved geometry before calculation')

export const withLinearize = (tool: ToolOperation) => insertBeforeOutput(tool, LINEARIZE_FIELD)

function insertBeforeOutput(tool: ToolOperation, ...added: ToolField[]): ToolOperation {
  const position = tool.fields.findIndex(({ type }) => type === 'output-name')
  return { ...tool, fields: tool.fields.toSpliced(position < 0 ? tool.fields.length : position, 0, ...added) }
}
