/*
 * Connects the import window to SDMX services: it lists dataflows, reads their dimensions,
 * previews observations and writes the R code. `getMetadata` has to come first for a dataflow,
 * since it fills the cache of dimensions from which the series key and the lists of codes are
 * made. The preview, the count of series and the R code then share one way to turn filters into an
 * address: dimensions go into its path, times into its parameters.
 */
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import { member } from '@/core/records'
import type { ApiProvider } from '../web/contract'
import { type ConnectorQuery, completeFilters, defaultOpsFor, type SelectOption } from '../web/query'
import { BUILTIN_SERVERS, ECB, EUROSTAT } from './addresses'
import { fetchJson, fetchText, hostOf, type Params, withParams } from './http'
import { daySpan, emptySpanIssue } from './narrowing'
import { importScript } from './r-lines'
import { objectsAt, textAt } from './replies'
import { type Dimension, dimsOf, flatten, isTimeDim, seriesOf } from './sdmx-message'
import { descText, elems, parseXmlLeniently } from './xml'

const SERVICE = 'SDMX service'

/** A row limit from here on means every observation. */
const ALL_OBS = 10_000_000
/**
 * Above this many series, the user is asked how much history to import.
 */
const PROMPT_SERIES = 1000

/** The OECD is missing on purpose: its dataflows belong to many sub-agencies. */
const AGENCY_BY_HOST = { [hostOf(ECB.baseUrl)]: 'ECB', [hostOf(EUROSTAT.baseUrl)]: 'ESTAT' }

/**
 * A part of the host is enough for a match, so subdomains count too. Other servers are asked for
 * the dataflows of "all" agencies.
 */
const agencyFor = (baseUrl: string) =>
  Object.entries(AGENCY_BY_HOST).find(([host]) => hostOf(baseUrl).includes(host))?.[1] ?? 'all'

/** By the dataflow's address. */
const dimensionCache = new Map<string, { series: Dimension[]; all: Dimension[] }>()

/** "@" and "," belong to the identifiers of dataflows. */
const pathText = (text: string) => encodeURIComponent(text).replace(/%40|%2C/g, decodeURIComponent)

const flowUrl = (baseUrl: string, dataflow = '') => `${baseUrl}/data/${pathText(dataflow)}`

/** The shell would send "*", which some servers answer with an internal error. */
const LANGUAGE = { 'Accept-Language': 'en' }

const getMessage = (url: string, params: Params) =>
  fetchJson(withParams(url, { format: 'jsondata', ...params }), SERVICE, {
    headers: { Accept: 'application/vnd.sdmx.data+json', ...LANGUAGE },
  })

/** One place for each dimension, the empty ones at the end too: servers count the dots. */
function seriesUrl(flow: string, query: ConnectorQuery): string {
  // Of three dimensions with the second filtered by A or B, the key is ".A+B."; with no filter it
  // is "all". Times are left out here, as `periods` sends them. A dataflow that isn't in the cache
  // has no places, so its filters would not reach the address.
  const places = (dimensionCache.get(flow)?.series ?? []).map(({ id }) =>
    completeFilters(query)
      .filter(({ field, kind }) => field === id && kind !== 'timestamp')
      .flatMap(({ op, value, values }) => (op === 'isAnyOf' ? values : [value]))
      .map(pathText)
      .join('+'),
  )
  return `${flow}/${places.some(Boolean) ? places.join('.') : 'all'}`
}

/** A day stands for the period that holds it, so "before" and "after" include theirs. */
const periodSpan = (query: ConnectorQuery) => daySpan(query, 0)

function periods(query: ConnectorQuery): Params {
  const { first, last } = periodSpan(query)
  return { startPeriod: first, endPeriod: last }
}

/**
 * Servers answer in XML or JSON whatever the format asked for, so the first character decides.
 */
function dataflowsOf(text: string): SelectOption[] {
  if (text.trimStart().startsWith('<')) {
    return elems(parseXmlLeniently(text.trimStart()), 'Dataflow').map((flow) => {
      const id = flow.getAttribute('id') ?? ''
      return { value: id, label: descText(flow, 'Name') ?? id }
    })
  }
  const reply: unknown = JSON.parse(text)
  // The list may be under `data`, under `structure` or at the top; the first holder that has one
  // is taken.
  const holder = [member(reply, 'data'), member(reply, 'structure'), reply].find((one) => member(one, 'dataflows'))
  // A name is plain text or an object by language; the id stands in when neither gives a text.
  return objectsAt(holder, 'dataflows').map((flow) => ({
    value: textAt(flow, 'id'),
    label: textAt(flow, 'name') || textAt(flow, 'names', 'en') || textAt(flow, 'id'),
  }))
}

export const sdmxProvider: ApiProvider = {
  id: 'sdmx',
  label: 'SDMX',
  category: 'Statistics',
  description: 'SDMX statistical data (ECB, OECD, Eurostat). Pick a dataflow; filter by dimension.',
  builtinServers: BUILTIN_SERVERS.sdmx,
  cascade: [{ key: 'dataflow', label: 'Dataflow', placeholder: 'Select a dataflow' }],
  // A place in the series key can only name codes, one or several, so comparisons are left to
  // times.
  opsFor: (kind) => (kind === 'timestamp' ? defaultOpsFor(kind) : ['is', 'isAnyOf']),
  validateQuery: (_sel, query) => emptySpanIssue(periodSpan(query)),

  async listLevel(_level, _sel, { baseUrl }) {
    const text = await fetchText(`${baseUrl}/dataflow/${agencyFor(baseUrl)}`, SERVICE, { headers: LANGUAGE })
    // A dataflow without an id could not be asked for.
    return dataflowsOf(text).filter(({ value }) => value !== '')
  },

  async getMetadata({ dataflow }, { baseUrl }) {
    const flow = flowUrl(baseUrl, dataflow)
    // One observation per series is enough to learn the dimensions and keeps the reply small.
    const message = await getMessage(`${flow}/all`, { lastNObservations: 1 })
    const series = dimsOf(message, 'series')
    const all = [...series, ...dimsOf(message, 'observation')]
    // Kept apart because only the series' dimensions have a place in the key, while `all` also
    // serves the lists of codes.
    dimensionCache.set(flow, { series, all })
    // A dimension of the series is no time, even if it is called WORKTIME.
    const typeOf = (one: Dimension) => (isTimeDim(one) && !series.includes(one) ? 'timestamp' : 'text')
    return {
      fields: all.map((one) => ({ id: one.id, type: typeOf(one), label: one.name })),
      previewColumns: [...all.map(({ id }) => id), 'OBS_VALUE'],
      spatial: false,
      queryable: true,
      caps: { seriesDims: series.map(({ id }) => id) },
    }
  },

  // Answers from the cache without a request, so it gives an empty list until the metadata has
  // been read.
  async distinctValues({ dataflow }, field, { baseUrl }) {
    return dimensionCache.get(flowUrl(baseUrl, dataflow))?.all.find(({ id }) => id === field)?.codes ?? []
  },

  async preview({ dataflow }, query, { baseUrl }) {
    // The server counts observations per series, but the preview's limit is for rows in total.
    // With a limit of 10 and three series up to 30 rows may come, and the slice keeps 10.
    const params = { ...periods(query), lastNObservations: Math.min(query.limit, 50) }
    return flatten(await getMessage(seriesUrl(flowUrl(baseUrl, dataflow), query), params)).slice(0, query.limit)
  },

  async probeCapacity({ dataflow }, query, { baseUrl }) {
    // Asks for the keys of the series without their observations, as only their number matters.
    const params = { detail: 'serieskeysonly', lastNObservations: 1, ...periods(query) }
    // A failed count becomes 0 series, which asks the user nothing and lets the import go on.
    const message = await getMessage(seriesUrl(flowUrl(baseUrl, dataflow), query), params).catch(() => null)
    const count = seriesOf(message).length
    return {
      requestedPageSize: count,
      workingPageSize: count,
      reduced: false,
      prompt: count > PROMPT_SERIES,
      unit: 'obs/series',
      description: `This dataflow spans ${count.toLocaleString()} series, so a full-history import is very large (the “all” query can time out). Choose how many recent observations per series to import.`,
      choices: [
        { label: 'Latest value only', limit: 1, note: count > 0 ? `≈${count.toLocaleString()} rows` : undefined },
        { label: 'Last 4 per series', limit: 4 },
        { label: 'Last 12 per series', limit: 12 },
        { label: 'All history', limit: ALL_OBS, note: 'every observation — may be very slow' },
      ],
    }
  },

  // Here the limit means observations per series, as in the choices of `probeCapacity`: 4 becomes
  // `last_n_obs = 4L`. From `ALL_OBS` on the argument is left empty, so the reader gets no limit.
  buildCode({ dataflow }, query, varName, { baseUrl }) {
    const url = withParams(seriesUrl(flowUrl(baseUrl, dataflow), query), { format: 'csvdata', ...periods(query) })
    const call = tallCall(
      'tervik_read_sdmx',
      `url        = ${rStr(url)}`,
      query.limit < ALL_OBS ? `last_n_obs = ${query.limit}L` : '',
    )
    return importScript({ comments: [`SDMX (SDMX-CSV) — ${baseUrl}`], varName, value: call })
  },
}
