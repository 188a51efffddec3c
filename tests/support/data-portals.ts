/**
 * Stand-ins for the services of tables. They refuse what real servers refuse, and a filter unless its text is one
 * that was written down here by hand, beside its meaning. Each lasts for one test.
 */
import type { IncomingHttpHeaders } from 'node:http'
import { serve } from './web-server'

/** In every name and value that comes from outside. */
export const ODD = `O'Neil "Jr)" \\ é\nline`
/**
 * ODD as an SQL literal: the apostrophe is doubled, and the double quote, backslash and line break
 * stay as they are. The CKAN, Socrata and OData filters below share it.
 */
const ODD_SQL = `'O''Neil "Jr)" \\ é\nline'`

/**
 * `path` and `params` are decoded, `raw` is the address as it was sent, for checks on the encoding
 * itself.
 */
type Asked = { path: string; raw: string; params: URLSearchParams; headers: IncomingHttpHeaders }

/**
 * `requests` is the live list, in order of arrival, and grows while the test runs.
 */
export type StandIn = { url: string; requests: Asked[] }

class Refusal extends Error {
  readonly status: number
  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

/**
 * Returns `never`, so it can stand after `??` or in a conditional and leave the type of the other
 * branch as it is.
 */
function refuse(message: string, status = 400): never {
  throw new Refusal(status, message)
}

/** A text is sent as it is, anything else as JSON; both claim to be plain text. */
async function standIn(answer: (asked: Asked) => unknown): Promise<StandIn> {
  const requests: Asked[] = []
  const url = await serve(({ url: raw = '', headers }, response) => {
    // The host is there only because a relative address can't be parsed without one.
    const { pathname, searchParams } = new URL(raw, 'http://host')
    const asked = { path: decodeURIComponent(pathname), raw, params: searchParams, headers }
    // Noted before the answer is worked out, so refused requests are in the list too.
    requests.push(asked)
    try {
      // An answer of undefined means that there is no such route. The refusal is thrown inside the
      // `try`, so it takes the same way out as the others.
      const reply = answer(asked) ?? refuse('Not found', 404)
      response.writeHead(200, { 'Content-Type': 'text/plain' })
      response.end(typeof reply === 'string' ? reply : JSON.stringify(reply))
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure
      response.writeHead(failure.status).end(JSON.stringify({ success: false, error: { message: failure.message } }))
    }
  })
  return { url, requests }
}

/**
 * Takes digits only: `-1`, `1.5` and an empty text are refused with 400 instead of turning into an
 * odd slice.
 */
function count(params: URLSearchParams, name: string, otherwise: number): number {
  const text = params.get(name) ?? String(otherwise)
  return /^\d+$/.test(text) ? Number(text) : refuse(`${name} must be a whole number`)
}

/**
 * Counts from 1: `range(3)` is `[1, 2, 3]`.
 */
const range = (length: number) => Array.from({ length }, (_, i) => i + 1)

/** Every tenth is ODD's, and each day has three: at midnight, 8 and 16 o'clock. */
const sightings = (length: number) =>
  range(length).map((n) => ({
    n,
    who: n % 10 === 0 ? ODD : 'Ann Lee',
    seen: new Date(Date.UTC(2024, 0, 1, 8 * (n - 1))).toJSON().slice(0, 19),
  }))

type Sighting = ReturnType<typeof sightings>[number]

/**
 * No filter lets all rows through. Any other text must equal a key of `known` to the letter, so a
 * change in how filters are written needs a change in these keys.
 */
function where(rows: Sighting[], text: string | null | undefined, known: Record<string, (row: Sighting) => boolean>) {
  return text ? rows.filter(known[text] ?? refuse(`Unknown filter: ${text}`)) : rows
}

const isOdd = (row: Sighting) => row.who === ODD
/**
 * The end is left out, so the day has rows 4, 5 and 6, while row 7, at the next midnight, is not
 * part of it.
 */
const secondDay = (column: string) => `${column} >= '2024-01-02' AND ${column} < '2024-01-03'`
const onSecondDay = (row: Sighting) => row.seen.startsWith('2024-01-02')

export const CKAN_SQL_CAP = 40

/** 60 organizations; the last has 130 datasets, the last of those a table of 2,500 rows. */
export function serveCkan({ sql = true } = {}): Promise<StandIn> {
  const rows = sightings(2500)
  const records = (found: Sighting[]) => found.map((row) => ({ _id: row.n, ...row, extra: { half: row.n / 2 } }))
  const resources = [{ id: 'r"1', name: ODD, format: 'csv', datastore_active: true }]
  const actions: Record<string, (params: URLSearchParams) => unknown> = {
    // Pages hold at most 25 whatever is asked: offsets 0, 25 and 50 give 25, 25 and 10
    // organizations. The untitled ones have only their `name` to show.
    organization_list: (params) =>
      range(60)
        .map((n) => ({ id: `o${n}`, name: `org-${n}`, title: n === 60 ? ODD : '', package_count: n - 1 }))
        .slice(count(params, 'offset', 0))
        .slice(0, 25),
    // `count` is the total before paging, so 130 even when a page has the default 10. Any other
    // organization gives an empty result, not an error.
    package_search(params) {
      const all = range(params.get('fq') === 'owner_org:o60' ? 130 : 0)
      const page = all.slice(count(params, 'start', 0)).slice(0, count(params, 'rows', 10))
      return { count: all.length, results: page.map((n) => ({ id: `d${n}`, name: `set-${n}`, resources })) }
    },
    datastore_search(params) {
      if (params.get('resource_id') !== 'r"1') refuse('Resource was not found', 404)
      // The one known filter names both values of `who`, so it keeps all rows; what it tests is
      // the JSON text.
      const found = where(rows, params.get('filters'), { [JSON.stringify({ who: ['Ann Lee', ODD] })]: () => true })
      const matched = found.filter((row) => row.who.includes(params.get('q') ?? ''))
      const types = { _id: 'int', n: 'int4', who: 'text', seen: 'timestamp' }
      return {
        fields: Object.entries(types).map(([id, type]) => ({ id, type })),
        total: matched.length,
        records: records(matched.slice(count(params, 'offset', 0)).slice(0, count(params, 'limit', 100))),
      }
    },
    datastore_search_sql(params) {
      // With `sql` off this action refuses each request, while `datastore_search` goes on working.
      const statement = sql ? (params.get('sql') ?? '') : refuse('Action name not known')
      if (statement.startsWith('SELECT DISTINCT "who" FROM')) return { records: [{ who: 'Ann Lee' }, { who: ODD }] }
      // The table `r"1` must arrive as a quoted identifier with its quote doubled. The `s` flag
      // lets the condition run across the line break inside ODD; without it that filter would be a
      // syntax error.
      const [, condition, limit] =
        /^SELECT \* FROM "r""1"(?: WHERE (.*))? LIMIT (\d+)$/s.exec(statement) ?? refuse('Syntax error')
      const found = where(rows, condition, {
        [secondDay('"seen"')]: onSecondDay,
        // Meets 240 rows, 110 to 2,500 in tens, which is well over the cap.
        [`"who" = ${ODD_SQL} AND "n" > 100`]: (row) => isOdd(row) && row.n > 100,
      }).slice(0, Number(limit))
      // Differs from `datastore_search` on purpose of the same rows: `n` comes as text, and there
      // is an extra column `_full_text`.
      const sent = records(found.slice(0, CKAN_SQL_CAP)).map((row) => ({
        ...row,
        n: String(row.n),
        _full_text: "'x':1",
      }))
      // Judged after LIMIT: with 240 matches, LIMIT 100 sends 40 rows and says truncated, LIMIT 40
      // sends the same 40 and does not.
      return { records: sent, records_truncated: found.length > CKAN_SQL_CAP }
    },
  }
  return standIn(({ path, params }) => {
    // An unknown action gives undefined, which `standIn` turns into a 404.
    const result = actions[path.replace('/api/3/action/', '')]?.(params)
    return result && { success: true, result }
  })
}

/** Also the catalogue. Numbers are texts, locations nest, and only rows past 50,000 have a note. */
export function serveSocrata(length = 100): Promise<StandIn> {
  // The notes appear only if `length` is above 50,000, so a test of late columns has to ask for
  // that many.
  const rows = sightings(length)
  return standIn(({ path, params }) => {
    if (path === '/api/catalog/v1') return { results: [{ resource: { id: 'ab12-cd34', name: ODD } }, { resource: {} }] }
    if (path === '/api/views/ab12-cd34.json') {
      // `:id` is listed among the columns, yet no row carries it.
      const types = { ':id': 'meta_data', n: 'number', who: 'text', seen: 'calendar_date', place: 'location' }
      return { columns: Object.entries(types).map(([name, dataTypeName]) => ({ fieldName: name, name, dataTypeName })) }
    }
    if (path !== '/resource/ab12-cd34.json') return undefined
    if (params.get('$select') === 'count(*)') return [{ count_1: String(rows.length) }]
    // The last group stands for rows without a value: its key is left out, not null.
    if (params.get('$group') === 'who') return [{ who: 'Ann Lee' }, { who: ODD }, {}]
    return where(rows, params.get('$where'), {
      [secondDay('seen')]: onSecondDay,
      // Rows 10, 20 and 30.
      [`who = ${ODD_SQL} AND n between 1 and 35`]: (row) => isOdd(row) && row.n <= 35,
    })
      .slice(count(params, '$offset', 0))
      .slice(0, count(params, '$limit', 1000))
      .map((row) => ({ ...row, n: String(row.n), place: { latitude: '1' }, ...(row.n > 50_000 && { note: 'late' }) }))
  })
}

const guid = (n: number) => `0000000A-0000-4000-8000-${String(n).padStart(12, '0')}`

/**
 * Sighting gets `seen` and `date` only through its BaseType, so a reader must follow that to know
 * their types. `n`, `who`, `odd`, `home` and `note` are sent without being declared.
 */
const ODATA_SCHEMA = `<e:Edmx xmlns:e="e"><e:DataServices><Schema xmlns="m" Namespace="N.S">
  <EntityType Name="Seen"><Property Name="seen" Type="Edm.DateTimeOffset"/><Property Name="date" Type="Edm.Date"/></EntityType>
  <EntityType Name="Sighting" BaseType="N.S.Seen">
    <Property Name="id" Type="Edm.Guid"/><Property Name="at" Type="Edm.TimeOfDay"/><Property Name="code" Type="Edm.String"/>
  </EntityType>
  <EntityContainer Name="C"><EntitySet Name="Sightings" EntityType="N.S.Sighting"/></EntityContainer>
</Schema></e:DataServices></e:Edmx>`

/** 1,200 entities in pages of 20, of which only the last page has a note. Codes are texts that look like instants. */
export function serveOData(): Promise<StandIn> {
  const rows = sightings(1200)
  return standIn(({ path, raw, params }) => {
    // Has to look at the raw address: in `params` a plus has already become a space. Spaces must
    // be sent as %20.
    if (raw.includes('+')) refuse('Syntax error at "+"')
    if (path === '/') {
      return {
        value: [
          { name: ODD, url: 'sets/Sightings' },
          { name: 'Me', kind: 'Singleton' },
        ],
      }
    }
    if (path === '/$metadata') return ODATA_SCHEMA
    if (path !== '/sets/Sightings') return undefined
    // The first filter meets 50 rows, so pages of 20, 20 and 10; the second meets row 10 alone.
    const found = where(rows, params.get('$filter'), {
      [`who eq ${ODD_SQL} and n le 500`]: (row) => isOdd(row) && row.n <= 500,
      'odd eq true and seen eq 2024-01-04T00:00:00Z': (row) => isOdd(row) && row.seen === '2024-01-04T00:00:00',
      // Row 11 is 80 hours after the start, so 4 January at 8. Guid, date and time stand bare, but
      // `code` needs quotes although it looks like an instant.
      [`date eq 2024-01-04 and id eq ${guid(11)} and at eq 08:00:00 and code eq '2024-01-04T08:00:00Z'`]: (row) =>
        row.n === 11,
    })
    const page = found.slice(count(params, '$skip', 0)).slice(0, Math.min(count(params, '$top', 20), 20))
    // The link comes with every full page, the last one included, and its text is fixed. Nothing
    // here reads `$skiptoken`; the place in the list goes by `$skip`, and at 1,200 an empty page
    // without a link ends it.
    return {
      ...(params.has('$count') && { '@odata.count': found.length }),
      value: page.map((row) => ({
        '@odata.id': row.n,
        ...row,
        odd: isOdd(row),
        seen: `${row.seen}Z`,
        date: row.seen.slice(0, 10),
        at: row.seen.slice(11),
        code: `${row.seen}Z`,
        id: guid(row.n),
        home: { zip: 1 },
        ...(row.n > 1180 && { note: 'x' }),
      })),
      ...(page.length === 20 && { '@odata.nextLink': 'Sightings?$skiptoken=20' }),
    }
  })
}

/** Eight series of three days, in the newest layout of the JSON message. */
export function serveSdmx(): Promise<StandIn> {
  const codes = { WORKTIME: ['F', 'T'], REF_AREA: ['NA', 'DE'], AGE: ['01', '10'] }
  const days = ['2024-01-01', '2024-01-02', '2024-01-03']
  const dimension = ([id, values]: [string, string[]]) => ({ id, name: id, values: values.map((id) => ({ id })) })
  const dimensions = { series: Object.entries(codes).map(dimension), observation: [dimension(['TIME_PERIOD', days])] }
  const allSeries = range(8).map((n) => {
    // The binary digits of n - 1 pick one code per dimension: n = 4 gives 011, so the key F, DE,
    // 10.
    const indices = [...(n - 1).toString(2).padStart(3, '0')]
    return { n, indices, key: Object.values(codes).map((values, i) => values[Number(indices[i])] ?? '') }
  })
  return standIn(({ path, params }) => {
    if (path === '/dataflow/all') {
      // ODD can stand here unescaped, since it has neither `<` nor `&`.
      return `<m:Structure xmlns:m="m" xmlns:s="s"><s:Dataflow id="DSD@POP"><s:Name>${ODD}</s:Name></s:Dataflow></m:Structure>`
    }
    const key = /^\/data\/DSD@POP\/(.*)/.exec(path)?.[1] ?? refuse('No such dataflow', 404)
    // `all` becomes three empty places. An empty place admits any code and a plus joins
    // alternatives, so `F..01` leaves series 1 and 3.
    const places = (key === 'all' ? '..' : key).split('.')
    if (places.length !== 3) refuse('Not enough key values in query, expecting 3', 422)
    const series = allSeries.filter(({ key }) =>
      key.every((code, i) => !places[i] || places[i].split('+').includes(code)),
    )
    // `entries` keeps each day's position in the full list, which the observations refer to even
    // when a period cuts off the first days. Dates compare as text, and '9' comes after all of
    // them.
    const observed = [...days.entries()]
      .filter(([, day]) => day >= (params.get('startPeriod') ?? '') && day <= (params.get('endPeriod') ?? '9'))
      .slice(-count(params, 'lastNObservations', 3))
    if (params.get('format') === 'csvdata') {
      const title = `"${ODD.replaceAll('"', '""')}"`
      const lines = series.flatMap(({ n, key }) =>
        observed.map(([i, day]) => [...key, day, n + i / 10, title, ''].join()),
      )
      // Starts with a byte order mark, and the quoted title has a line break of its own, so the
      // rows can't be found by splitting at line ends.
      return ['\ufeffWORKTIME,REF_AREA,AGE,TIME_PERIOD,OBS_VALUE,The title,OBS_STATUS', ...lines].join('\r\n')
    }
    const entries = series.map(({ n, indices }) => {
      // Keyed by the day's position, with the value first: series 4 on the second day is 4.1, the
      // same number as in the CSV.
      const observations = Object.fromEntries(observed.map(([i]) => [i, [n + i / 10, 0]]))
      return [indices.join(':'), { observations }]
    })
    return { data: { structures: [{ dimensions }], dataSets: [{ series: Object.fromEntries(entries) }] } }
  })
}

/** Three columns; a route that it doesn't have answers with an error and status 200. */
export function serveMacrostrat(): Promise<StandIn> {
  const columns = range(3).map((n) => ({ col_id: n, col_name: ODD, lith: n === 1 ? 'shale' : ODD, age: 100 * n }))
  return standIn(({ path, params }) => {
    if (path === '/defs/lithologies') return { success: { data: [{ name: 'shale' }, { name: ODD }, { name: '' }] } }
    if (path !== '/columns') return { error: { message: 'Route is closed' } }
    // The defaults take in all three ages, 100, 200 and 300. Both bounds are inclusive: an
    // `age_top` of 200 leaves columns 2 and 3.
    const [top, bottom] = [count(params, 'age_top', 0), count(params, 'age_bottom', 4600)]
    const found = columns.filter(
      ({ lith, age }) => lith === (params.get('lith') ?? lith) && age >= top && age <= bottom,
    )
    // Only `json` gets the `success` wrapper; any other format, or none, gives GeoJSON with the
    // same point for each column.
    if (params.get('format') === 'json') return { success: { data: found } }
    const geometry = { type: 'Point', coordinates: [-89, 43] }
    return {
      type: 'FeatureCollection',
      features: found.map((properties) => ({ type: 'Feature', properties, geometry })),
    }
  })
}
