/*
 * Browses the feature types of a WFS server, previews their attributes and writes the R call that
 * imports them. Servers differ in version, parameter names and the name they accept for GeoJSON,
 * so getMetadata tries the combinations and keeps the one that works in wfsAccess. The preview and
 * the script both build their request from it through getFeatureUrl, and so ask for the same
 * features. listLevel notes the server's own limit in countDefaults for the script. Before either
 * has run, a default access is used and the limit is left out.
 */
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { ApiProvider } from '../web/contract'
import { type ConnectorQuery, defaultOpsFor, type ResourceField } from '../web/query'
import { BUILTIN_SERVERS } from './addresses'
import { fetchJson, fetchText, HttpError, ogcAddress, type Params, withParams } from './http'
import { importScript } from './r-lines'
import { objectAt, objectsAt } from './replies'
import { filterEncoding } from './wfs-filter'
import { buildWhere, CQL } from './where'
import { descText, elems, parseXmlLeniently } from './xml'

const SERVICE = 'WFS server'

/** How one server is asked for GeoJSON, and whether it heeds CQL. */
type Access = { version: string; typeParam: string; countParam: string; outputFormat: string; cql?: boolean }

/**
 * WFS 2 renamed both parameters, which is why they travel with the version.
 */
const VERSION_2 = { version: '2.0.0', typeParam: 'typeNames', countParam: 'count' }
const OLDER = ['1.1.0', '1.0.0'].map((version) => ({ version, typeParam: 'typeName', countParam: 'maxFeatures' }))

/**
 * Three versions times three format names make nine candidates, the newest version first. The
 * order matters because detectAccess stops at the first that works.
 */
const CANDIDATES: Access[] = [VERSION_2, ...OLDER].flatMap((version) =>
  ['geojson', 'application/json', 'json'].map((outputFormat) => ({ ...version, outputFormat })),
)

/**
 * It carries no `cql`, so filters go out in the XML form.
 */
const WFS_FALLBACK: Access = { ...VERSION_2, outputFormat: 'application/json' }

/**
 * It is tested on the full declared type, before the prefix is cut off, so "gml:PointPropertyType"
 * matches.
 */
const GEOMETRY_TYPE = /gml|geometry|point|line|polygon|surface|curve|multi/i

/** Both by base URL. A server's `CountDefault` is the most features that it sends. */
const wfsAccess = new Map<string, Access>()
const countDefaults = new Map<string, number>()

function featuresUrl(baseUrl: string, typeName: string, access: Access, count: number, filter: Params = {}): string {
  // An empty condition is "", which does not count as a filter.
  const isFiltered = Object.values(filter).some(Boolean)
  return withParams(ogcAddress(baseUrl, isFiltered ? ['filter', 'cql_filter'] : []), {
    service: 'WFS',
    version: access.version,
    request: 'GetFeature',
    [access.typeParam]: typeName,
    [access.countParam]: count,
    outputFormat: access.outputFormat,
    ...filter,
  })
}

function getFeatureUrl(baseUrl: string, typeName: string, query: ConnectorQuery): string {
  const access = wfsAccess.get(baseUrl) ?? WFS_FALLBACK
  // A server known to heed CQL gets the short form; otherwise the filter is XML, spelled for the
  // very version that the request names.
  const filter = access.cql
    ? { CQL_FILTER: buildWhere(query, CQL) }
    : { FILTER: buildWhere(query, filterEncoding(access.version)) }
  return featuresUrl(baseUrl, typeName, access, query.limit, filter)
}

async function sample(url: string): Promise<'features' | 'empty' | 'refused' | 'unreachable'> {
  try {
    const text = await fetchText(url, SERVICE)
    // WFS servers often report an error as XML with a success status, so the body is checked as
    // well as the status.
    if (!text.trimStart().startsWith('{') || !text.includes('FeatureCollection')) return 'refused'
    return /"features"\s*:\s*\[\s*\]/.test(text) ? 'empty' : 'features'
  } catch (failure) {
    // An HttpError means that the server did answer; any other failure is taken as no answer.
    return failure instanceof HttpError ? 'refused' : 'unreachable'
  }
}

/** Nothing when the server never answered: that says nothing about it. */
async function detectAccess(baseUrl: string, typeName: string): Promise<Access | undefined> {
  // It stays undefined until some candidate is refused, so a server that was out of reach is not
  // recorded and the next getMetadata call tries again.
  let fallback: Access | undefined
  for (const access of CANDIDATES) {
    const ask = (filter?: Params) => sample(featuresUrl(baseUrl, typeName, access, 1, filter))
    const reply = await ask()
    // A type without features is empty under any filter, heeded or not.
    if (reply === 'empty') return access
    // The condition 1=0 holds for no feature. A server that applies it returns an empty collection
    // and gets cql true; one that ignores it still sends a feature, and one that refuses it sends
    // an error, so both get false.
    if (reply === 'features') return { ...access, cql: (await ask({ CQL_FILTER: '1=0' })) === 'empty' }
    if (reply === 'refused') fallback = WFS_FALLBACK
  }
  return fallback
}

function schemaFields(schema: Document): ResourceField[] {
  return elems(schema, 'element').flatMap((element) => {
    const id = element.getAttribute('name')
    const type = element.getAttribute('type') ?? 'string'
    // An element directly under the schema declares the feature type itself, not one of its
    // attributes.
    const isFeatureType = element.parentElement?.localName === 'schema'
    // Geometry columns are left out, and a type loses its prefix, so "xsd:int" becomes "int".
    return id && !isFeatureType && !GEOMETRY_TYPE.test(type) ? [{ id, type: type.replace(/^.*:/, '') }] : []
  })
}

export const wfsProvider: ApiProvider = {
  id: 'wfs',
  label: 'WFS',
  category: 'Geospatial',
  description: 'OGC Web Feature Service (WFS). Pick a feature type; filter via CQL; imports as sf.',
  builtinServers: BUILTIN_SERVERS.wfs,
  cascade: [{ key: 'featureType', label: 'Feature type', placeholder: 'Select a feature type' }],
  opsFor: defaultOpsFor,

  async listLevel(_level, _sel, { baseUrl }) {
    const url = withParams(ogcAddress(baseUrl), { service: 'WFS', request: 'GetCapabilities' })
    const capabilities = parseXmlLeniently(await fetchText(url, SERVICE))
    const limit = elems(capabilities, 'Constraint').find((one) => one.getAttribute('name') === 'CountDefault')
    // Without the constraint this stores NaN, which buildCode treats as false and so writes no
    // count_default.
    countDefaults.set(baseUrl, Number(limit && descText(limit, 'DefaultValue')))
    return elems(capabilities, 'FeatureType').flatMap((type) => {
      const name = descText(type, 'Name')
      return name ? [{ value: name, label: descText(type, 'Title') ?? name }] : []
    })
  },

  async getMetadata({ featureType = '' }, { baseUrl }) {
    const access = wfsAccess.get(baseUrl) ?? (await detectAccess(baseUrl, featureType))
    // The result is kept per server, not per feature type, so the first type looked at decides for
    // the others.
    if (access) wfsAccess.set(baseUrl, access)
    const request = withParams(ogcAddress(baseUrl), {
      service: 'WFS',
      version: '2.0.0',
      request: 'DescribeFeatureType',
    })
    const schema = await fetchText(`${request}&typeName=${encodeURIComponent(featureType)}`, SERVICE)
    return { fields: schemaFields(parseXmlLeniently(schema)), spatial: true, queryable: true }
  },

  async preview({ featureType = '' }, query, { baseUrl }) {
    const collection = await fetchJson(getFeatureUrl(baseUrl, featureType, query), SERVICE)
    // Only the attributes become preview rows; the geometry is dropped.
    return objectsAt(collection, 'features').map((feature) => objectAt(feature, 'properties'))
  },

  buildCode({ featureType = '' }, query, varName, { baseUrl }) {
    const countDefault = countDefaults.get(baseUrl)
    // The limit appears twice, as the count inside the URL and as max_features for the R reader.
    const call = tallCall(
      'tervik_read_wfs',
      `url           = ${rStr(getFeatureUrl(baseUrl, featureType, query))}`,
      `max_features  = ${query.limit}L`,
      countDefault ? `count_default = ${countDefault}` : '',
    )
    return importScript({ packages: ['sf'], comments: [`WFS GetFeature (GeoJSON) — ${baseUrl}`], varName, value: call })
  },
}
