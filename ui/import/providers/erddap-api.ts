/** ERDDAP answers every question with a table. */
import { elements, member } from '@/core/records'
import type { PreviewRow } from '../web/contract'
import type { SelectOption } from '../web/query'
import { fetchJson } from './http'
import { textAt } from './replies'

/** The rows by column name; nothing when the reply holds no table. */
export async function getTable(url: string): Promise<PreviewRow[] | undefined> {
  const table = member(await fetchJson(url, 'ERDDAP'), 'table')
  if (!table) return undefined
  // Cells are matched to names by position: column names station and depth with the row ["a.b", 1]
  // give { station: "a.b", depth: 1 }.
  const names = elements(member(table, 'columnNames')).map(String)
  return elements(member(table, 'rows')).map((row) =>
    Object.fromEntries(names.map((name, column) => [name, elements(row)[column]])),
  )
}

/**
 * The id is percent-encoded so that it stays one path segment; a slash in it becomes %2F.
 */
export const datasetUrl = (baseUrl: string, part: 'info' | 'tabledap' | 'griddap', dataset = ''): string =>
  `${baseUrl}/${part}/${encodeURIComponent(dataset)}`

export const infoUrl = (baseUrl: string, dataset?: string): string =>
  `${datasetUrl(baseUrl, 'info', dataset)}/index.json`

/** The variables of an info table, in its order. Times are numbers with a telling unit. */
export function variablesOf(info: PreviewRow[]): { id: string; type: string }[] {
  const isTime = (row: PreviewRow) =>
    row['Attribute Name'] === 'units' && /^seconds since 1970-/.test(textAt(row, 'Value'))
  // A unit stands in an attribute row of its own, apart from the row that declares the variable,
  // so the names of time variables are gathered before the types are settled. A variable called
  // time counts even without such a unit.
  const times = new Set(info.filter(isTime).map((row) => textAt(row, 'Variable Name')))
  return info
    .filter((row) => row['Row Type'] === 'variable')
    .map((row) => ({ id: textAt(row, 'Variable Name'), type: textAt(row, 'Data Type') || 'String' }))
    .map(({ id, type }) => ({ id, type: id === 'time' || times.has(id) ? 'timestamp' : type }))
}

export async function listDatasets(baseUrl: string, structure: 'table' | 'grid'): Promise<SelectOption[]> {
  const query = `datasetID,title,dataStructure&dataStructure=%22${structure}%22`
  const rows = (await getTable(`${baseUrl}/tabledap/allDatasets.json?${query}`)) ?? []
  // The table of datasets can list itself, so that entry is dropped along with rows that lack an
  // id. A dataset without a title is labelled with its id.
  return rows
    .map((row) => ({ value: textAt(row, 'datasetID'), label: textAt(row, 'title') || textAt(row, 'datasetID') }))
    .filter(({ value }) => value !== '' && value !== 'allDatasets')
}
