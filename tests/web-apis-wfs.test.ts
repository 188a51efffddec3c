/*
 * Tests the import from WFS servers by comparing it with what R finds in the same data. Most tests
 * use a server of counties; the last one writes its own small server to play an older one. They
 * run in order in one app, whose list of servers and console carry over, so the checks for
 * warnings depend on what the tests before them left.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { type App, launchApp } from './support/app'
import { type MapService, serveCounties } from './support/mapserver'
import { type WebApis, webApis } from './support/web-apis'
import { serve } from './support/web-server'

let app: App
let web: WebApis
beforeAll(async () => {
  app = await launchApp()
  web = webApis(app)
})
afterEach(() => expect(app.errors).toEqual([]))
afterAll(() => app?.close())

/**
 * `isListed` is for a server that an earlier call has added: it is then picked by its name instead
 * of being added twice.
 */
async function openCounties(service: MapService, name: string, isListed = false) {
  await web.open('WFS')
  await (isListed ? web.pick('Server', name) : web.addServer(service.url, name))
  await web.pick('Feature type', 'Counties')
  await web.previewRows()
}

/**
 * Reads the whole console and not just the part of the current test, so an empty list also speaks
 * for the tests before it.
 */
const warnings = async () => (await app.consoleEntries()).filter(({ text }) => /more may match/.test(text))

test('filters give the rows that R finds, in the preview and in the import', { timeout: 300_000 }, async () => {
  // Holds an apostrophe, which ends a text in a query language, and characters that are markup in
  // XML, so each has to be escaped on its way.
  const odd = `O'Neil & <Sons>!`
  const service = await serveCounties({ change: `nc$NAME[nc$NAME == "Ashe"] <- ${rStr(odd)}` })
  // R reads the file that the server gives out, which makes its `subset` the measure for the
  // server's filters.
  await app.r(`nc <- sf::st_read(${rStr(service.file)}, quiet = TRUE)`)
  // Each filter set stands beside the R condition that must find the same rows. The condition also
  // serves as the message when a comparison fails.
  const cases: [filters: [column: string, op: string, ...values: string[]][], condition: string][] = [
    [[['NAME', 'is', 'Wake']], 'NAME == "Wake"'],
    [[['BIR74', 'between', '5000', '9000']], 'BIR74 >= 5000 & BIR74 <= 9000'],
    [[['NAME', 'is any of', 'Wake', odd, 'Dare']], `NAME %in% c("Wake", "Dare", ${rStr(odd)})`],
    [[['NAME', 'is', 'Nowhere']], 'FALSE'],
    [[['NAME', 'is', odd]], `NAME == ${rStr(odd)}`],
    [[['NAME', 'contains', `'Neil & <Sons>!`]], `NAME == ${rStr(odd)}`],
    [
      [
        ['NAME', 'contains', 'ham'],
        ['SID74', '>', '5'],
      ],
      'grepl("ham", NAME) & SID74 > 5',
    ],
  ]
  for (const [i, [filters, condition]] of cases.entries()) {
    await openCounties(service, 'Filters', i > 0)
    for (const filter of filters) await web.addFilter(...filter)
    const expected = await app.r(`cat(subset(nc, ${condition})$NAME, sep = "|")`)
    // The names are joined in the order they come, so the order of the rows counts too. For the
    // condition `FALSE` both sides are empty texts.
    expect((await web.runPreview()).map((row) => row.NAME).join('|'), condition).toBe(expected)
    await web.load('found')
    expect(await app.r('cat(found$NAME, sep = "|")'), condition).toBe(expected)
    if (i === 0) await app.page.getByRole('region', { name: 'Rows' }).getByText('Wake').waitFor()
  }
  expect(await warnings()).toEqual([])
})

test('a server that stops during a load gives its reason, and the next try works', async () => {
  const service = await serveCounties({ epsg: 32119 })
  await openCounties(service, 'Projected')
  expect(await web.dialog().getByText('14 columns · spatial (sf)').count()).toBe(1)
  expect(await web.dialog().getByLabel('Search all').count()).toBe(0)
  service.down = true
  // The wording depends on the moment at which the connection broke, so several are accepted.
  await expect(web.load('plane')).rejects.toThrow(/reply|connection|receiv/i)
  // The failed try must not leave a half-made object under the name.
  expect(await app.page.getByText('plane [sf]').count()).toBe(0)
  service.down = false
  await web.load('plane')
  await app.page.getByText('plane [sf]').waitFor()
  expect(await app.r('cat(nrow(plane), sf::st_crs(plane)$epsg)')).toBe('100 32119')
  expect(await warnings()).toEqual([])
})

test('a server that caps its replies is warned of, and is still listed after a restart', async () => {
  const service = await serveCounties({ metadata: { wfs_maxfeatures: '30' } })
  await openCounties(service, 'Capped')
  // The fraction must be dropped. A limit of 30 is just what the server is willing to send, so no
  // warning is due; rounding up to 31 would run into its cap.
  await web.dialog().getByLabel('Row limit').fill('30.9')
  await web.load('capped')
  expect(await warnings()).toEqual([])

  await app.relaunch()
  // The server is picked from the list and not added, so it must have been stored before the
  // restart.
  await openCounties(service, 'Capped', true)
  await web.load('capped')
  await expect.poll(warnings).toMatchObject([{ text: expect.stringContaining('The server sent only 30 rows;') }])
})

test('an older server that heeds CQL gets CQL, and what it says of more matches is warned of', async () => {
  const point = {
    type: 'Feature',
    properties: { seen: '2024-01-02' },
    geometry: { type: 'Point', coordinates: [1, 2] },
  }
  // Keeps the filter of each request for features that was understood, with `null` for a request
  // without one.
  const filters: (string | null)[] = []
  let isBroken = false
  const url = await serve((request, response) => {
    const params = Object.fromEntries(new URL(request.url ?? '', 'http://host').searchParams)
    const documents: Record<string, string> = {
      GetCapabilities: '<c><FeatureType><Name>a:b c</Name></FeatureType></c>',
      DescribeFeatureType: `<schema><element name="b c" type="a:bType"/><complexType>
        <element name="seen" type="xsd:dateTime"/><element name="at" type="gml:PointPropertyType"/></complexType></schema>`,
    }
    // This server knows one dialect of WFS. A request in another gets a description or a report of
    // an exception, and the app has to find its way from there.
    const isUnderstood = params.version === '1.1.0' && params.outputFormat === 'json' && params.typeName === 'a:b c'
    // `map=m` belongs to the address the user typed and must be kept in each request for features.
    if (isBroken || !isUnderstood || params.map !== 'm') {
      return void response.end(documents[params.request ?? ''] ?? '<Report><Exception>Not today</Exception></Report>')
    }
    filters.push(params.CQL_FILTER ?? null)
    // A filter that nothing can meet shows whether a server heeds CQL: one that ignores it would
    // still send the point.
    const features = params.CQL_FILTER === '1=0' ? [] : [point]
    // Claims seven matches for the one point it sends, which is what the warning at the end rests
    // on.
    response.end(JSON.stringify({ type: 'FeatureCollection', features, numberMatched: 7 * features.length }))
  })
  await web.open('WFS')
  await web.addServer(`${url}/wfs?map=m`)
  await web.pick('Feature type', 'a:b c')
  expect(await web.previewRows()).toEqual([{ seen: '2024-01-02' }])
  await web.addFilter('seen', 'after', '2024-01-01')
  isBroken = true
  await expect(web.load('older')).rejects.toThrow('The WFS server sent no GeoJSON: Not today')
  isBroken = false
  await web.load('older')
  // For a column of times, "after" a day means from the start of the next one. Requests made while
  // the server was broken are not in the list, since they return before the `push`.
  expect(filters).toEqual([null, '1=0', null, "seen >= '2024-01-02'"])
  await expect.poll(async () => (await warnings()).at(-1)?.text).toContain('The server sent only 1 rows;')
})
