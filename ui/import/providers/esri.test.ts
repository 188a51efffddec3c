import { beforeAll, expect, test } from 'vitest'
import { ODD_NAME, serveArcgis } from '../../../tests/support/arcgis'
import { filter, queryOf } from '../../../tests/support/queries'
import { fetchDirectly, LIBRARIES, runReaders } from '../../../tests/support/readers'
import { esriProvider as esri } from './esri'

const SERVICE = 'City/Land use/FeatureServer'
const layer = (id: number) => ({ service: SERVICE, layer: String(id) })
const at = (baseUrl: string) => ({ baseUrl, apiKeys: {} })
const SLOW = 120_000

beforeAll(fetchDirectly)

test('the directory, a layer and its rows; an error with the status 200 is an error', async () => {
  const ctx = at((await serveArcgis()).url)
  expect(await esri.listLevel('service', {}, ctx)).toEqual([{ value: SERVICE, label: 'City/Land use (FeatureServer)' }])
  const layers = await esri.listLevel('layer', { service: SERVICE }, ctx)
  expect(layers.map(({ label }) => label)).toEqual(['Parcels', 'Ponds', 'Roads', 'Owners'])
  expect(await esri.getMetadata(layer(0), ctx)).toMatchObject({ total: 1300, spatial: true })
  expect(await esri.getMetadata(layer(3), ctx)).toMatchObject({ total: 1, spatial: false })
  expect(await esri.distinctValues?.(layer(0), 'NAME', ctx)).toEqual([ODD_NAME, 'Ward 0', 'Ward 1', 'Ward 2'])
  expect(await esri.preview(layer(0), queryOf(filter('NAME', 'is', ODD_NAME)), ctx)).toMatchObject([{ OBJECTID: 4 }])
  await expect(esri.preview(layer(0), queryOf(filter('NONE', 'is', 'x')), ctx)).rejects.toThrow('Invalid field: NONE')
})

test.each([
  [500, { workingPageSize: 500, prompt: false }],
  [130, { workingPageSize: 125, prompt: true }],
  [0, { workingPageSize: 50, prompt: true }],
])('the probe of a server that manages %i rows', async (most, expected) => {
  const server = await serveArcgis()
  server.refuses = (params) => Number(params.get('resultRecordCount')) > most
  const probe = await esri.probeCapacity?.(layer(0), queryOf(), at(server.url))
  expect(probe).toEqual({ ...expected, requestedPageSize: 500, reduced: expected.prompt, total: 1300 })
})

test.each(LIBRARIES)(
  'features reach R whole, with dates and arcs, in %s packages',
  { timeout: SLOW },
  async (_, env) => {
    const server = await serveArcgis()
    const broken = await serveArcgis()
    const old = Object.assign(await serveArcgis(), { ignoresOffset: true })
    server.refuses = (params) => params.get('resultOffset') === '500' && server.queries.length === 2
    broken.refuses = (params) => params.get('resultOffset') === '500'
    const code = (id: number, query = queryOf(), url = server.url) => esri.buildCode(layer(id), query, 'x', at(url))
    const outcomes = await runReaders(
      {
        all: `${code(0)}; list(identical(x$OBJECTID, 1:1300), format(c(x$SEEN[1300], x$SOLD[500:501]), "%F %H", tz = "UTC"), st_crs(x)$epsg)`,
        limited: `${code(0, { ...queryOf(), limit: 620 })}; nrow(x)`,
        day: `${code(0, queryOf(filter('SEEN', 'on', '2020-02-29')))}; format(x$SEEN, tz = "UTC")`,
        odd: `${code(0, queryOf(filter('NAME', 'contains', ODD_NAME)))}; x$NAME`,
        none: `${code(0, queryOf(filter('NAME', 'is', 'nobody')))}; list(class(x)[1], nrow(x))`,
        areas: `${code(1)}
        areas <- round(as.numeric(st_area(.tervik_straighten(st_geometry(x)))), 2)
        c(setNames(as.list(areas), x$NAME), same = st_crs(x) == st_crs("ESRI:102003"))`,
        roads: `${code(2)}; st_as_text(st_geometry(x))`,
        table: `${code(3)}; list(class(x), x$NAME, x$SHARE, x$DEED)`,
        old: `${code(0, queryOf(), old.url)}; nrow(x)`,
        broken: code(0, queryOf(), broken.url),
      },
      env(),
    )
    const fine = (value: unknown) => ({ value, said: [] })
    expect(outcomes).toEqual({
      all: fine([true, ['2023-07-23 12', null, '1969-12-31 00'], 4326]),
      limited: fine(620),
      day: fine('2020-02-29 12:00:00'),
      odd: fine(ODD_NAME),
      none: fine(['sf', 0]),
      areas: fine({
        'round hole': 12.86,
        'hole of two arcs': 12.86,
        disc: 3.14,
        'three quarters': 2.35,
        straight: 17,
        nowhere: 0,
        same: true,
      }),
      roads: fine([
        'MULTICURVE (COMPOUNDCURVE (LINESTRING (4 2, 3 2), CIRCULARSTRING (3 2, 2 3, 1 2), LINESTRING (1 2, 0 2)))',
        'MULTILINESTRING ((0 0, 1 1))',
      ]),
      table: fine(['data.frame', 'Ann', 0.5, 34_567_890_123]),
      old: { value: 500, said: ['The server sent only 500 rows; more may match.'] },
      broken: { error: 'ArcGIS query failed at offset 500 (page size 50): Error performing query operation', said: [] },
    })
    expect(broken.queries.map((params) => params.get('resultRecordCount')).join()).toBe('1000,1000,500,250,125,62,50')
  },
)
