import { rStr } from '@/core/r/code'
import type { ApiProvider } from '../web/contract'
import {
  type ConnectorFilter,
  type ConnectorQuery,
  completeFilters,
  DEFAULT_QUERY,
  defaultOpsFor,
  type FilterOp,
} from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import { datasetUrl, getTable, infoUrl, listDatasets, variablesOf } from './erddap-api'
import { HttpError } from './http'
import { timeSpan } from './narrowing'
import { importScript } from './r-lines'
import { columnValues } from './replies'

const COMPARISONS: Partial<Record<FilterOp, string>> = { lt: '<', lte: '<=', gt: '>', gte: '>=' }

const eStr = (text: string) => `"${text.replaceAll('"', '\\"')}"`
const escapePattern = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

function constraints(filter: ConnectorFilter): string[] {
  const { field, kind, op, value, value2 = '', values } = filter
  if (kind === 'timestamp') {
    const { start, end } = timeSpan({ ...DEFAULT_QUERY, filters: [filter] })
    return [start && `${field}>=${start}`, end && `${field}<=${end}`].filter((part) => part !== undefined)
  }
  const literal = (text: string) => (kind === 'numeric' ? text.trim() : eStr(text))
  if (op === 'isAnyOf') return [`${field}=~${eStr(`^(${values.map(escapePattern).join('|')})$`)}`]
  if (op === 'contains') return [`${field}=~${eStr(`.*${escapePattern(value)}.*`)}`]
  if (op === 'between') return [`${field}>=${literal(value)}`, `${field}<=${literal(value2)}`]
  return [`${field}${COMPARISONS[op] ?? '='}${literal(value)}`]
}

/** Names no variable before the first "&", so that all of them come. */
function erddapQuery(query: ConnectorQuery): string {
  const parts = [...completeFilters(query).flatMap(constraints), `orderByLimit("${query.limit}")`]
  return parts.map((part) => `&${encodeURIComponent(part)}`).join('')
}

const isNoMatch = (error: unknown) =>
  error instanceof HttpError && error.status === 404 && /no matching results/i.test(error.body)

export const erddapProvider: ApiProvider = {
  id: 'erddap',
  label: 'ERDDAP',
  category: 'Scientific',
  description: 'ERDDAP environmental data servers (tabledap). Pick a dataset; constrain by variable.',
  builtinServers: BUILTIN_SERVERS.erddap,
  cascade: [{ key: 'dataset', label: 'Dataset', placeholder: 'Select a dataset' }],
  opsFor: defaultOpsFor,

  listLevel: (_level, _sel, { baseUrl }) => listDatasets(baseUrl, 'table'),

  async getMetadata({ dataset }, { baseUrl }) {
    const info = await getTable(infoUrl(baseUrl, dataset))
    if (!info) return { fields: [], spatial: false, queryable: false, note: 'Could not read dataset info.' }
    return { fields: variablesOf(info), spatial: false, queryable: true }
  },

  async distinctValues({ dataset }, field, { baseUrl }) {
    const url = `${datasetUrl(baseUrl, 'tabledap', dataset)}.json?${encodeURIComponent(field)}&distinct()`
    return columnValues((await getTable(url)) ?? [], field)
  },

  async preview({ dataset }, query, { baseUrl }) {
    try {
      return (await getTable(`${datasetUrl(baseUrl, 'tabledap', dataset)}.json?${erddapQuery(query)}`)) ?? []
    } catch (error) {
      if (isNoMatch(error)) return []
      throw error
    }
  },

  buildCode({ dataset }, query, varName, { baseUrl }) {
    const url = `${datasetUrl(baseUrl, 'tabledap', dataset)}.csvp?${erddapQuery(query)}`
    return importScript({
      comments: [`ERDDAP tabledap — ${baseUrl}`, '.csvp puts units in the header, so R gets clean column names.'],
      varName,
      value: `tervik_read_csv(${rStr(url)})`,
    })
  },
}
