/*
 * Tests the OGC API and STAC providers together, since both turn collections of dated items into a
 * table. Local servers play the catalogue, the provider is asked for its lists, fields and
 * preview, and its generated R code is then run against the same server. The shared catalogue
 * makes 1200 items from their index, so expected rows can be worked out by arithmetic. Later tests
 * use small servers with single peculiarities, or call the R helper functions directly.
 */
import { readFileSync } from 'node:fs'
import { json } from 'node:stream/consumers'
import { beforeAll, expect, test } from 'vitest'
import { member } from '@/core/records'
import { filter, queryOf } from '../../../tests/support/queries'
import { fetchDirectly, runReaders } from '../../../tests/support/readers'
import { serve } from '../../../tests/support/web-server'
import type { BuildOptions } from '../web/contract'
import type { ConnectorFilter } from '../web/query'
import { timeInterval } from './collections'
import { ogcapiProvider as ogcapi } from './ogcapi'
import { objectAt, textAt } from './replies'
import { stacProvider as stac } from './stac'

/**
 * Used as a title and as a property value. Quotation marks, backslash, ampersand and line break
 * each need escaping somewhere between address, JSON and R code.
 */
const ODD = 'Sentinel "2" \\ & O\'Neil\nB'
/**
 * `search` refuses a larger page and `items` silently shortens it, so both habits of real servers
 * are covered.
 */
const MAX_PAGE = 300
const SLOW = { timeout: 120_000 }

/** One for each noon from 1 January 2020 on. Only late ones know their `gsd`, and one of those has two parts. */
function item(index: number, origin: string) {
  // A triangle that ends on its first corner, as GeoJSON demands. It moves right by 0.01 with each
  // index.
  const ring = [0, 1, 2, 0].map((corner) => [index / 100 + (corner === 1 ? 1 : 0), corner === 2 ? 1 : 0])
  return {
    type: 'Feature',
    id: `scene-${index}`,
    geometry:
      index === 1100
        ? { type: 'MultiPolygon', coordinates: [[ring], [ring]] }
        : { type: 'Polygon', coordinates: [ring] },
    properties: {
      datetime: new Date(Date.UTC(2020, 0, 1 + index, 12)).toISOString(),
      platform: index % 2 ? ODD : 'landsat',
      clouds: index % 10,
      gsd: index < 600 ? null : 10.5,
      ...(index >= 900 && { instruments: ['msi', 'tirs'] }),
    },
    assets: {
      thumbnail: { href: `${origin}/none.png`, type: 'image/png' },
      ...(index !== 1 && { 'the "dem"': { href: `${origin}/the elev.tif`, type: 'image/tiff; application=geotiff' } }),
    },
  }
}

type Search = { datetime: string; values: [string, unknown][]; limit: number; offset: number }

function find({ datetime, values, limit, offset }: Search, origin: string) {
  // An absent filter means open at both ends, and a single moment serves as start and end alike.
  const [start = '..', end = start] = datetime ? datetime.split('/') : []
  // Accepts `..` or a full UTC time. A bare day such as `2020-01-01` becomes an error, which shows
  // up in the tests if a provider sends one.
  if (![start, end].every((time) => /^\.\.$|T.*Z$/.test(time))) throw new Error('datetime must be RFC 3339')
  // `Date.parse('..')` is NaN and every comparison with NaN is false, so the negated test lets an
  // open end pass. Written as two positive comparisons it would drop all the items.
  const found = Array.from({ length: 1200 }, (_, index) => item(index, origin))
    .filter(
      ({ properties: { datetime: time } }) =>
        !(Date.parse(time) < Date.parse(start) || Date.parse(time) > Date.parse(end)),
    )
    .filter(({ properties }) => values.every(([name, value]) => member(properties, name) === value))
  const features = found.slice(offset, offset + limit)
  // The caller supplies the form of the `next` link, since the two kinds of paging differ. On the
  // last page the list of links is empty, and that is the sign to stop.
  const page = (next: object) => ({
    type: 'FeatureCollection',
    numberMatched: found.length,
    features,
    links: offset + limit < found.length ? [{ rel: 'self' }, { rel: 'next', ...next }] : [],
  })
  return { page, next: offset + features.length }
}

/** A catalogue that speaks both protocols. "scenes" has queryables and pages by POST, "plain" has none and pages by GET. */
async function serveCatalogue() {
  // R is asked where the `terra` package keeps its sample raster, so the assets can be real files.
  const { path } = await runReaders({ path: 'system.file("ex/elev.tif", package = "terra")' })
  const elev = readFileSync(String(path.value))

  function search(body: unknown) {
    // Only equality tests are understood. A test of another kind gives `undefined` as the wanted
    // value.
    const tests = Object.entries(objectAt(body, 'query'))
    const values = tests.map(([name, test]): [string, unknown] => [name, member(test, 'eq')])
    const [limit, offset] = [Number(textAt(body, 'limit')), Number(textAt(body, 'token'))]
    if (limit > MAX_PAGE) throw new Error('Response too large')
    const { page, next } = find({ datetime: textAt(body, 'datetime'), values, limit, offset }, baseUrl)
    const collections = member(body, 'collections')
    if (!Array.isArray(collections)) throw new Error('collections must be a list')
    // With `merge` the link's body holds nothing but the new token, and the client has to add it
    // to the body it sent before. A client that sent the token alone would get an error for the
    // missing collections.
    if (collections[0] === 'scenes') return page({ href: `${baseUrl}/search`, merge: true, body: { token: next } })
    return page({
      href: `${baseUrl}/search?q=${encodeURIComponent(JSON.stringify({ ...objectAt(body), token: next }))}`,
    })
  }

  function items(params: URLSearchParams) {
    // Whatever is left after the known parameters is taken as a filter on a property, and `f` is
    // set aside so that it doesn't count as one. `clouds` becomes a number because `find` compares
    // strictly, and `'3'` would match nothing.
    const { datetime = '', limit, offset = '0', f: _, ...given } = Object.fromEntries(params)
    const values = Object.entries(given).map(([name, text]): [string, unknown] => [
      name,
      name === 'clouds' ? Number(text) : text,
    ])
    const { page, next } = find(
      { datetime, values, limit: Math.min(Number(limit), MAX_PAGE), offset: Number(offset) },
      baseUrl,
    )
    params.set('offset', String(next))
    // A relative link, which the client must resolve against the address it asked.
    return page({ href: `items?${params}` })
  }

  function answer({ pathname, searchParams }: URL, body: unknown): object {
    // A POST brings its body. A GET comes from the `next` link for `plain` and carries the whole
    // search in `q`.
    if (pathname === '/search') return search(body ?? JSON.parse(searchParams.get('q') ?? ''))
    if (pathname.endsWith('/items')) return items(searchParams)
    if (pathname === '/collections') {
      // The first page holds `scenes`, the second `plain`, which has no title and must be labelled
      // by its id. Both carry the same `next` link, so the client itself has to notice that the
      // second leads nowhere new.
      const collections = [searchParams.has('page') ? { id: 'plain' } : { id: 'scenes', title: ODD }]
      return { collections, links: [{ rel: 'next', href: '?page=2' }] }
    }
    // `plain` ends here with a 404, so its fields must be found without queryables.
    if (pathname !== '/collections/scenes/queryables') throw new Error('Not found')
    return {
      properties: { geometry: {}, datetime: { type: 'string' }, platform: {}, clouds: { type: ['integer', 'null'] } },
    }
  }

  // The handler uses `baseUrl` while it is still being defined. That works because requests arrive
  // after `serve` has returned, and the written type is needed since TypeScript can't infer one
  // that depends on itself.
  const baseUrl: string = await serve(async (request, response) => {
    // Some versions of curl drop the question mark.
    if (request.url?.replace(/\?$/, '') === '/the%20elev.tif')
      return void response.writeHead(200, { 'Content-Length': elev.length }).end(elev)
    try {
      const body = request.method === 'POST' ? await json(request) : undefined
      response.end(JSON.stringify(answer(new URL(request.url ?? '', baseUrl), body)))
    } catch (error) {
      response.writeHead(String(error).includes('Not found') ? 404 : 500).end(String(error))
    }
  })
  return { baseUrl, apiKeys: {} }
}

beforeAll(fetchDirectly)

// Ends are whole days: `before` stops one millisecond short of the day and `after` starts on the
// next one. Several filters narrow one interval even when they name different fields: January 1 to
// March 1, together with after February 1, gives February 2 to March 1. A filter without a value
// is ignored.
test.each([
  [[], undefined],
  [[filter('a', 'on', '2020-01-01')], '2020-01-01T00:00:00Z/2020-01-01T23:59:59.999Z'],
  [[filter('a', 'before', '2020-01-01')], '../2019-12-31T23:59:59.999Z'],
  [[filter('a', 'after', '2020-01-01'), filter('a', 'before', '')], '2020-01-02T00:00:00Z/..'],
  [
    [filter('a', 'dateBetween', '2020-01-01', '2020-03-01'), filter('b', 'after', '2020-02-01')],
    '2020-02-02T00:00:00Z/2020-03-01T23:59:59.999Z',
  ],
  [
    [filter('a', 'on', '2020-02-01'), filter('a', 'dateBetween', '2020-01-01', '2020-03-01')],
    '2020-02-01T00:00:00Z/2020-02-01T23:59:59.999Z',
  ],
])('time filters become an interval of whole days: %#', (filters, interval) => {
  expect(timeInterval(queryOf(...filters))).toBe(interval)
})

test.each([
  ['OGC API', ogcapi],
  ['STAC', stac],
])('%s: collections, fields, and the same items in the preview and in R', SLOW, async (_, provider) => {
  const ctx = await serveCatalogue()
  const [scenes, plain] = [{ collection: 'scenes' }, { collection: 'plain' }]
  expect(await provider.listLevel('collection', {}, ctx)).toEqual([
    { value: 'scenes', label: ODD },
    { value: 'plain', label: 'plain' },
  ])
  const week = filter('datetime', 'dateBetween', '2020-01-02', '2020-01-14')
  // January 2 to 14 covers the indexes 1 to 13. The odd ones have this platform, and of those 3
  // and 13 have three clouds.
  const narrow = queryOf(week, filter('platform', 'is', ODD), filter('clouds', 'eq', '3'))
  for (const sel of [scenes, plain]) {
    // Both collections must report the same first fields, although `scenes` describes them and
    // `plain` leaves them to be learned from its items.
    const { fields, total } = await provider.getMetadata(sel, ctx)
    expect([total, ...fields.slice(0, 3).map(({ type }) => type)]).toEqual([1200, 'timestamp', 'string', 'number'])
    expect(provider.validateQuery?.(sel, narrow, ctx)).toBeUndefined()
  }
  const previewed = await provider.preview(scenes, { ...narrow, limit: 20 }, ctx)
  expect(previewed.map(({ id }) => id)).toEqual(['scene-3', 'scene-13'])

  const code = (sel: Record<string, string>, query = queryOf()) => provider.buildCode(sel, query, 'x', ctx)
  // R counts from 1, so `gsd[600:601]` are `scene-599` without a value and `scene-600` with 10.5,
  // and the rows 1, 900 and 901 have 0, 0 and 2 instruments. The limit of 701 is no multiple of a
  // page, so the last page must be cut. `clouds` goes from 0 to 9, so 11 finds nothing, and the
  // empty table must still have its coordinate system.
  const outcomes = await runReaders({
    all: `${code(scenes)}
      list(identical(x$id, paste0("scene-", 0:1199)), x$gsd[600:601], lengths(x$instruments[c(1, 900, 901)]), class(x$geometry)[1])`,
    odd: `${code(scenes, queryOf(filter('platform', 'is', ODD)))}; list(nrow(x), unique(x$platform))`,
    limited: `${code(plain, { ...queryOf(), limit: 701 })}; identical(x$id, paste0("scene-", 0:700))`,
    narrow: `${code(plain, narrow)}; x$id`,
    none: `${code(scenes, queryOf(filter('clouds', 'eq', '11')))}; list(nrow(x), st_crs(x)$epsg)`,
  })
  // One item with two parts makes the whole column multipolygons. An empty `said` means that R
  // gave no message or warning on the way.
  expect(outcomes).toEqual({
    all: { value: [true, [null, 10.5], [0, 0, 2], 'sfc_MULTIPOLYGON'], said: [] },
    odd: { value: [600, ODD], said: [] },
    limited: { value: true, said: [] },
    narrow: { value: ['scene-3', 'scene-13'], said: [] },
    none: { value: [0, 4326], said: [] },
  })
})

test('STAC: the probe finds a page that works, and assets open as rasters', SLOW, async () => {
  const ctx = await serveCatalogue()
  const sel = { collection: 'scenes' }
  const probe = await stac.probeCapacity?.(sel, queryOf(), ctx)
  // The server refuses pages above 300, so the 1000 asked for can't work and a quarter of it does.
  expect(probe).toEqual({ requestedPageSize: 1000, workingPageSize: 250, reduced: true, prompt: true, total: 1200 })
  // The PNG thumbnail is not offered as a raster, and the name with its quotation marks comes
  // through whole.
  expect((await stac.getMetadata(sel, ctx)).rasterAssets?.map(({ key }) => key)).toEqual(['the "dem"'])

  const code = (options: BuildOptions, query = queryOf()) => stac.buildCode(sel, query, 'x', ctx, options)
  // `rasterMaxItems: 3` counts items, not rasters: `scene-1` lacks the asset and is skipped with a
  // message, which leaves two layers. The thumbnail's address leads to a 404, so no raster
  // remains. The body `{}` names no collections, which this server answers with 500 whatever the
  // page size.
  const { one, several, unreadable, none, failing } = await runReaders({
    one: `${code({ rasterAsset: 'the "dem"' })}; max(values(x), na.rm = TRUE)`,
    several: `${code({ rasterAsset: 'the "dem"', rasterMaxItems: 3 })}; names(x)`,
    unreadable: code({ rasterAsset: 'thumbnail' }),
    none: code({ rasterAsset: 'thumbnail' }, queryOf(filter('clouds', 'eq', '11'))),
    failing: `tervik_read_stac("${ctx.baseUrl}/search", "{}")`,
  })
  expect(one.value).toBe(547)
  expect(several.value).toEqual(['scene-0', 'scene-2'])
  expect(several.said[0]).toBe(`[STAC] Item 'scene-1' has no asset 'the "dem"' — skipped`)
  expect(unreadable.error).toBe('No readable raster assets among the matched items')
  expect(unreadable.said.join()).toMatch(
    /^\[STAC\] Could not open asset of item 'scene-0': HTTP 404 .*\n.*Error: Not found$/,
  )
  expect(none.error).toBe('STAC search matched no items')
  expect(failing.error).toMatch(/^STAC search failed \(page size 25\): HTTP 500/)
})

test('OGC API: what servers do that take a request their own way', SLOW, async () => {
  const feature = (id: unknown, properties: object) => ({ type: 'Feature', id, geometry: null, properties })
  // Ids of sixteen digits, which a double still holds exactly but R would by default print
  // rounded.
  const numbered = [1, 2, 3].map((id) => feature(id + 9e15, { name: `n${id}` }))
  const observed = feature('o', { datetime: '2003-05-01T10:00:00Z', 'wind speed': 7.14159, station: 'Ab*' })
  const asked: string[] = []
  const baseUrl = await serve((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', baseUrl)
    const [, , collection = ''] = pathname.split('/')
    const [limit, offset] = [Number(searchParams.get('limit')), Number(searchParams.get('offset'))]
    const next = (to: number) => [{ rel: 'next', href: `items?limit=${limit}&offset=${to}` }]
    // `capped` sends one row at a time and refuses limits above 100. `repeating` offers the same
    // three rows with a fresh link for ever, and `unlinked` counts four but sends three without a
    // link. `deaf` pays no heed to filters. In `esri` the property `Id` differs from the item's
    // own `id` just in case.
    const replies: Record<string, object> = {
      capped: { features: numbered.slice(offset, offset + 1), links: offset < 2 ? next(offset + 1) : [] },
      repeating: { features: numbered, links: next(offset + 3) },
      unlinked: { features: numbered, numberMatched: 4 },
      deaf: { features: [observed] },
      negative: { features: [feature(-1, {}), feature(5, {})] },
      esri: { features: [feature(5, { Id: 0 })] },
    }
    asked.push(collection)
    if (collection === 'absent') return response.writeHead(404).end()
    if (collection === 'capped' && limit > 100) return response.writeHead(400).end('{"code": "limit too high"}')
    response.end(JSON.stringify({ type: 'FeatureCollection', ...replies[collection] }))
  })
  const read = (collection: string, ...filters: ConnectorFilter[]) =>
    ogcapi.buildCode({ collection }, queryOf(...filters), 'x', { baseUrl, apiKeys: {} })
  const ids = 'list(names(x)[1], format(x$id, digits = 16), x$name)'
  // The rest pattern gathers the four reads of `deaf`, which are compared together at the end.
  // Three of them filter for something the row doesn't fulfil and must fail; the fourth fits the
  // row in all three filters.
  const { capped, repeating, unlinked, negative, esri, absent, ...heard } = await runReaders({
    capped: `${read('capped')}; ${ids}`,
    repeating: `${read('repeating')}; ${ids}`,
    unlinked: `${read('unlinked')}; ${ids}`,
    negative: `${read('negative')}; list(names(x), x$id)`,
    esri: `${read('esri')}; list(names(x), x$feature_id)`,
    absent: read('absent'),
    time: read('deaf', filter('datetime', 'after', '2004-01-01')),
    speed: read('deaf', filter('wind speed', 'eq', '4')),
    station: read('deaf', filter('station', 'is', 'b')),
    right: `${read(
      'deaf',
      filter('datetime', 'on', '2003-05-01'),
      filter('wind speed', 'eq', '7.14'),
      filter('station', 'is', 'aB*'),
    )}; x$id`,
  })
  const whole = ['id', ['9000000000000001', '9000000000000002', '9000000000000003'], ['n1', 'n2', 'n3']]
  expect(capped).toEqual({ value: whole, said: [] })
  const short = { value: whole, said: ['The server sent only 3 rows; more may match.'] }
  // Three rows are kept in both cases, and the user is warned that there may be more. `capped`
  // reaches its end properly and gives no warning.
  expect([repeating, unlinked]).toEqual([short, short])
  expect(negative.value).toEqual([
    ['id', 'geometry'],
    [-1, 5],
  ])
  // The id column gives way and becomes `feature_id`, so the property `Id` keeps its name.
  expect(esri.value).toEqual([['feature_id', 'Id', 'geometry'], 5])
  expect(absent.error).toContain('HTTP 404')
  // A 404 doesn't depend on the page size, so it must not be tried again with a smaller one.
  expect(asked.filter((collection) => collection === 'absent')).toHaveLength(1)
  // The row has 7.14159, so the filter 4 is caught as ignored, while 7.14 passes as the same
  // number rounded. `aB*` likewise passes for `Ab*`, because case is not held against a server.
  expect(heard).toMatchObject({
    time: {
      error: expect.stringMatching(/^The server ignored the filter on datetime: it sent a row with "2003-05-01/),
    },
    speed: { error: expect.stringContaining('filter on wind speed: it sent a row with "7.14159"') },
    station: { error: expect.stringContaining('filter on station') },
    right: { value: 'o' },
  })
})

test('a time with an offset is the same moment in R', SLOW, async () => {
  const times = ['2020-06-01T12:00:00+05:30', '2020/06/01 12:00:00.5-0300', '2020-06-01T12:00+02', null]
  // `note` repeats the times but ends with a plain text, so that column must stay text while
  // `time` is converted.
  const rows = [...times.map((time) => ({ time, note: time })), { note: 'no time' }]
  const features = rows.map((properties) => ({ type: 'Feature', geometry: null, properties }))
  const url = await serve((_, response) => response.end(JSON.stringify({ type: 'FeatureCollection', features })))
  const { read } = await runReaders({
    read: `x <- tervik_read_wfs("${url}"); list(format(x$time, "%H:%M:%OS1", tz = "UTC"), x$note[1])`,
  })
  // Noon at +05:30 is 06:30 in UTC, half a second past noon at -0300 is 15:00:00.5, and noon at
  // +02 is 10:00. A null and an absent time both stay empty.
  expect(read.value).toEqual([['06:30:00.0', '15:00:00.5', '10:00:00.0', null, null], times[0]])
})

test('R takes no row for wrong that only spells the value otherwise', SLOW, async () => {
  // `I()` keeps a single answer a list when R writes it as JSON, as the last case below expects.
  const differs = (values: string, wanted: string) => `I(.ogcapi_differs(${values}, "${wanted}"))`
  const day = '2020-01-05T00:00:00Z/2020-01-05T23:59:59.999Z'
  // True means that the row surely breaks the filter; missing or unreadable values count as no
  // proof. 0.34 passes for 0.3, being equal at that precision. A time without certain zone gets
  // some leeway: four hours before the day passes, two days before it doesn't. A span that
  // overlaps the day passes as well.
  const cases = {
    [differs('c("Oslo", "OSLO ", NA, "Bergen")', 'oslo')]: [false, false, false, true],
    [differs('c(0.1 + 0.2, 0.34, NA)', '0.3')]: [false, false, false],
    [differs('c(12L, 13L)', '12')]: [false, true],
    [differs('c("007", "8")', '7')]: [false, true],
    [differs('c(TRUE, FALSE)', 'true')]: [false, true],
    [differs('c("2020/01/05", "2020-01-05T23:30:00+09:00", "2020-01-08", "soon")', day)]: [false, false, true, false],
    [differs('as.Date(c("2020-01-05", "2019-12-30", NA))', '2020-01-05')]: [false, true, false],
    [differs('as.POSIXct(c("2020-01-04 20:00", "2020-01-02 20:00"), tz = "UTC")', day)]: [false, true],
    [differs('c("2020-01-01", "2019-01-01")', '2020-01-01T00:00:00Z/..')]: [false, true],
    [differs('c("05/01/2020", "2019-12-05T10:00:00Z/2020-02-01T10:00:00Z")', day)]: [false, false],
    [differs('c("2020-01-05-12", "2020-01-05-13")', '2020-01-05-12')]: [false, true],
    [differs('list(1, 2)', '1')]: [false],
  }
  // The R code is both the key and the reader, so a failing case shows in the comparison which
  // call it was.
  const outcomes = await runReaders(Object.fromEntries(Object.keys(cases).map((code) => [code, code])))
  expect(Object.fromEntries(Object.entries(outcomes).map(([code, { value }]) => [code, value]))).toEqual(cases)
})
