/*
 * Turns a dataset and its filters into one Macrostrat address, which serves the preview as JSON
 * and the R script as GeoJSON. Parameters hold one value for each field, and a range only for age;
 * other ranges are dropped while they are built. A query therefore has to pass the validation
 * before it is previewed or turned into code. The validation needs no network. Definitions are
 * remembered by address, whereas data is fetched anew for each preview.
 */
import type { JsonObject } from '@/core/json-file'
import { rStr } from '@/core/r/code'
import { member } from '@/core/records'
import type { ApiProvider, LevelSelection } from '../web/contract'
import { type ConnectorQuery, completeFilters } from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import { fetchJson, type Params, remembered, withParams } from './http'
import { DEFINITIONS, MAP_UNITS, ROUTES, type Route } from './macrostrat-routes'
import { repeatedFieldIssue } from './narrowing'
import { importScript } from './r-lines'
import { columnValues, objectsAt, textAt } from './replies'

async function getData(url: string): Promise<JsonObject[]> {
  const reply = await fetchJson(url, 'Macrostrat')
  // An error can also come in a reply with a success status, which fetchJson lets through. Without
  // this check it would not be reported as one.
  if (member(reply, 'error')) throw new Error(textAt(reply, 'error', 'message') || 'Macrostrat API error')
  return objectsAt(reply, 'success', 'data')
}

/**
 * Fields that share a definition route share one request: lith, lith_type and lith_class all read
 * the lithologies.
 */
const getDefinitions = remembered(getData)

const findRoute = ({ dataset }: LevelSelection) => ROUTES.find(({ path }) => path === dataset)

/**
 * For the steps that can't go on without a route. Validation uses findRoute instead and raises
 * nothing for an unknown dataset.
 */
function routeFor(sel: LevelSelection): Route {
  const route = findRoute(sel)
  if (!route) throw new Error(`Unknown Macrostrat dataset "${sel.dataset}".`)
  return route
}

/**
 * A later filter on the same field overwrites the earlier one, which is why repeatedFieldIssue
 * refuses repeats.
 */
function buildMacrostratParams(query: ConnectorQuery): Params {
  const params: Params = {}
  for (const { field, op, value, value2, values } of completeFilters(query)) {
    if (op !== 'between') params[field] = op === 'isAnyOf' ? values.join(',') : value
    else if (field === 'age') {
      // The top of a range is its younger end, so the smaller number. Values 252 and 201 give
      // age_top=201 and age_bottom=252, in whichever order they were entered.
      params.age_top = Math.min(Number(value), Number(value2))
      params.age_bottom = Math.max(Number(value), Number(value2))
    }
  }
  return params
}

/**
 * `format` is spread last, so no filter can replace it.
 */
const dataUrl = (baseUrl: string, route: Route, query: ConnectorQuery, format: string) =>
  withParams(`${baseUrl}/${route.path}`, { ...buildMacrostratParams(query), format })

/** The first field with a range that the service can't take. */
const rangedField = (query: ConnectorQuery) =>
  completeFilters(query).find(({ field, op }) => op === 'between' && field !== 'age')?.field

/**
 * A full point or any id is enough, so that is settled first. The range comes next: a range on lat
 * leaves no `lat` parameter, and the message about a missing coordinate would mislead.
 */
function mapUnitsIssue(query: ConnectorQuery): string | undefined {
  const { lat, lng, map_id, strat_name_id, unit_id } = buildMacrostratParams(query)
  if ((lat && lng) || map_id || strat_name_id || unit_id) return undefined
  if (rangedField(query)) {
    return "Use '=' for lat and lng — this route looks up the map units at a single point (coordinate ranges are not supported). To pull an area of polygons, filter by strat_name_id, unit_id, or map_id instead."
  }
  if (lat || lng) return 'A point query needs both lat and lng filters.'
  return 'Select map units by a point (add both lat and lng filters) or by id (strat_name_id, unit_id, or map_id). Scale alone only refines a query — the server rejects it by itself.'
}

/** Of the fossils' route: what it takes no notice of beside other filters. */
const IGNORED_FOSSIL_FILTERS: [ignored: string[], beside: string[]][] = [
  [
    ['interval_name', 'lith', 'lith_type', 'environ', 'environ_type'],
    ['age', 'col_id', 'unit_id', 'strat_name_id'],
  ],
  [['col_id'], ['unit_id']],
]

/**
 * Names one lost and one kept filter by their labels, each the first match in the order of the
 * route's fields. Filters on age and lith give "Beside a filter on Age (Ma)" and "the one on
 * Lithology".
 */
function fossilsIssue({ fields }: Route, query: ConnectorQuery): string | undefined {
  const asked = completeFilters(query).map(({ field }) => field)
  const labelOf = (names: string[]) => fields.find(({ id }) => names.includes(id) && asked.includes(id))?.label
  for (const [ignored, beside] of IGNORED_FOSSIL_FILTERS) {
    const [lost, kept] = [labelOf(ignored), labelOf(beside)]
    if (lost && kept) return `Beside a filter on ${kept}, this service ignores the one on ${lost}. Remove one of them.`
  }
  return undefined
}

function macrostratQueryIssue(sel: LevelSelection, query: ConnectorQuery): string | undefined {
  const route = findRoute(sel)
  if (!route) return undefined
  if (route.requiresFilter && completeFilters(query).length === 0) {
    return `Add at least one filter — unfiltered ${route.label} is the entire database.`
  }
  const ranged = rangedField(query)
  // Other routes yield false or undefined here and go on to the general checks. The route's own
  // message comes first because it says more than the general one on ranges.
  const issue = route.path === MAP_UNITS ? mapUnitsIssue(query) : route.path === 'fossils' && fossilsIssue(route, query)
  if (issue) return issue
  if (ranged) return `Use '=' for ${ranged} — Macrostrat takes a range only for age.`
  return repeatedFieldIssue(completeFilters(query))
}

export const macrostratProvider: ApiProvider = {
  id: 'macrostrat',
  label: 'Macrostrat',
  category: 'Geospatial',
  description:
    'Macrostrat geology platform — stratigraphic columns, geologic map units, fossil collections, and paleogeography import as sf (CC-BY 4.0).',
  builtinServers: BUILTIN_SERVERS.macrostrat,
  cascade: [{ key: 'dataset', label: 'Dataset', placeholder: 'Select a dataset' }],
  // Numeric fields offer a range even where only age can use it; the validation refuses the rest.
  opsFor: (kind) => (kind === 'numeric' ? ['eq', 'between'] : ['is', 'isAnyOf']),
  validateQuery: macrostratQueryIssue,
  listLevel: async () => ROUTES.map(({ path, label }) => ({ value: path, label })),

  async getMetadata(sel) {
    const { fields, previewColumns, note } = routeFor(sel)
    return { fields, previewColumns, note, spatial: true, queryable: true }
  },

  async distinctValues(_sel, field, { baseUrl }) {
    // The scales have no definition route, so they are listed here.
    if (field === 'scale') return ['small', 'medium', 'large']
    const definition = DEFINITIONS[field]
    if (!definition) return []
    const [route, attribute] = definition
    // One attribute is picked from all entries of the definition route; empty texts are no use as
    // filter values and are dropped.
    return columnValues(await getDefinitions(`${baseUrl}/defs/${route}?all`), attribute)
      .filter(Boolean)
      .sort()
  },

  async preview(sel, query, { baseUrl }) {
    // The limit is no parameter of the request: the whole reply arrives and is then cut.
    return (await getData(dataUrl(baseUrl, routeFor(sel), query, 'json'))).slice(0, query.limit)
  },

  // The script reads all that the filters match, since the query's limit is not part of the
  // address.
  buildCode(sel, query, varName, { baseUrl }) {
    const route = routeFor(sel)
    return importScript({
      packages: ['sf'],
      comments: [`Macrostrat — ${route.label} (data CC-BY 4.0)`],
      varName,
      value: `tervik_read_features(${rStr(dataUrl(baseUrl, route, query, 'geojson_bare'))})`,
    })
  },
}
