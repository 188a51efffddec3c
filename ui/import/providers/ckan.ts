/*
 * Joins the CKAN client, the query builders and the R code into one provider with three levels:
 * organization, dataset, resource. Listing the datasets fills a cache, and the resource level and
 * `getMetadata` read from it, so an organization's datasets must be listed before its resources
 * can be found. `getMetadata` also finds out whether the server answers SQL for the resource.
 * Validation, preview and code generation look that answer up without asking again, and so agree
 * on the query language.
 */
import type { ApiProvider, LevelSelection, ResourceMetadata } from '../web/contract'
import { completeFilters, defaultOpsFor } from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import * as api from './ckan-api'
import { buildCkanResourceDownloadCode, buildCkanSearchCode, buildCkanSqlCode } from './ckan-code'
import { buildFiltersJson, buildSelectSql, FILTER_CAPABLE_OPS, queryNeedsSql } from './ckan-query'
import { rememberNumbers } from './declared-numbers'
import { repeatedFieldIssue } from './narrowing'

const SPATIAL_FORMATS = ['GEOJSON', 'KML', 'GPKG', 'GML', 'SHP', 'ZIP', 'SHAPEFILE']

/** An organization's datasets come with their resources, so the last level asks nothing. */
const datasetCache = new Map<string, api.CkanDataset[]>()

/**
 * The server is part of the key because two portals may use the same organization id.
 */
const dsKey = (baseUrl: string, sel: LevelSelection) => `${baseUrl}::${sel.organization}`

const resourcesOf = (baseUrl: string, sel: LevelSelection) =>
  datasetCache.get(dsKey(baseUrl, sel))?.find(({ id }) => id === sel.dataset)?.resources ?? []

const findResource = (baseUrl: string, sel: LevelSelection) =>
  resourcesOf(baseUrl, sel).find(({ id }) => id === sel.resource)

/**
 * Empty `fields` and `queryable: false` describe a resource that can't be filtered. `downloadCode`
 * takes the place of `buildCode` for it and keeps hold of the resource, so it needs no later look
 * into the cache.
 */
function fileMetadata(resource: api.CkanResource): ResourceMetadata {
  const readAs = resource.format && ` as ${resource.format}`
  return {
    fields: [],
    spatial: SPATIAL_FORMATS.includes(resource.format),
    queryable: false,
    note: `This resource isn’t query-able (no DataStore API). It will be downloaded and read directly${readAs}.`,
    downloadCode: (varName) => buildCkanResourceDownloadCode(resource, varName),
  }
}

export const ckanProvider: ApiProvider = {
  id: 'ckan',
  label: 'CKAN Portals',
  category: 'Open Data',
  description: 'CKAN open-data portals (DataStore API). Browse organization → dataset → resource.',
  builtinServers: BUILTIN_SERVERS.ckan,
  cascade: [
    { key: 'organization', label: 'Organization', placeholder: 'Select an organization' },
    { key: 'dataset', label: 'Dataset', placeholder: 'Select a dataset' },
    { key: 'resource', label: 'Resource', placeholder: 'Select a resource' },
  ],
  fullTextSearch: true,
  // Without SQL just the exact matches remain, since the filters of `datastore_search` can't
  // express a range or a partial text.
  opsFor: (kind, caps) => defaultOpsFor(kind).filter((op) => caps?.sql || FILTER_CAPABLE_OPS.includes(op)),
  distinctValues: ({ resource = '' }, field, { baseUrl }) => api.distinctValues(baseUrl, resource, field),

  async listLevel(levelKey, sel, { baseUrl }) {
    if (levelKey === 'organization') {
      return (await api.listOrganizations(baseUrl)).map(({ id, title, packageCount }) => ({
        value: id,
        label: title,
        hint: packageCount > 0 ? String(packageCount) : undefined,
      }))
    }
    if (levelKey === 'dataset') {
      const datasets = await api.listDatasets(baseUrl, sel.organization ?? '')
      // Stored before returning, because the next level reads its resources from here and sends no
      // request.
      datasetCache.set(dsKey(baseUrl, sel), datasets)
      return datasets.map(({ id, title, resources }) => ({ value: id, label: title, hint: `${resources.length} res` }))
    }
    return resourcesOf(baseUrl, sel).map(({ id, name, format, datastoreActive }) => ({
      value: id,
      label: name,
      hint: [format, datastoreActive ? 'API' : 'file'].filter(Boolean).join(' · '),
    }))
  },

  async getMetadata(sel, { baseUrl }) {
    const resource = findResource(baseUrl, sel)
    if (!resource) return { fields: [], spatial: false, queryable: false, note: 'Resource not found.' }
    // Decided before any request: a resource without a DataStore table has neither columns nor SQL
    // to ask about.
    if (!resource.datastoreActive) return fileMetadata(resource)
    const [table, sql] = await Promise.all([
      api.getFields(baseUrl, resource.id),
      api.sqlAvailable(baseUrl, resource.id),
    ])
    // `buildCkanSqlCode` and `buildCkanSearchCode` pass this same address to `boundPages`. It
    // serves as a key here and is not requested.
    rememberNumbers(api.actionUrl(baseUrl, resource.id), table.fields)
    return { ...table, spatial: false, queryable: true, caps: { sql } }
  },

  // `buildFiltersJson` makes an object with one entry for each field, so of two filters on `year`
  // the later would replace the earlier. SQL can hold both, hence no complaint once it is known to
  // work.
  validateQuery: ({ resource = '' }, query, { baseUrl }) =>
    api.knownToHaveSql(baseUrl, resource) ? undefined : repeatedFieldIssue(completeFilters(query)),

  preview({ resource = '' }, query, { baseUrl }) {
    return queryNeedsSql(query, api.knownToHaveSql(baseUrl, resource))
      ? api.searchSql(baseUrl, buildSelectSql(resource, query))
      : api.searchRecords(baseUrl, resource, {
          limit: query.limit,
          filters: buildFiltersJson(query),
          q: query.q.trim(),
        })
  },

  buildCode({ resource = '' }, query, varName, { baseUrl }) {
    // The same test as in `preview`, so the R code asks in the same language as the rows the user
    // has seen. While nothing is known about SQL, it is used just for filters that can't do
    // without it.
    const build = queryNeedsSql(query, api.knownToHaveSql(baseUrl, resource)) ? buildCkanSqlCode : buildCkanSearchCode
    return build(baseUrl, resource, query, varName)
  },
}
