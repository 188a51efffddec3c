import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { type App, launchApp } from './support/app'
import { consoleText, userFile } from './support/core'
import * as portals from './support/data-portals'
import { cutOffProviders, MapDriver } from './support/map'
import { type WebApis, webApis } from './support/web-apis'
import { serve } from './support/web-server'

const { ODD } = portals
/**
 * Handed to the app as a stored key at launch, then searched for in the page, so it has to be a
 * text that would not turn up there by chance.
 */
const KEY = 'socrata-key-0123456789'

let app: App
let web: WebApis
beforeAll(async () => {
  app = await launchApp({ userDataFiles: { 'api-keys.json': { socrata: KEY } } })
  web = webApis(app)
  // R gets the same text under the name `odd`, so the conditions in `holds` can compare with it
  // without quoting it again.
  await app.r(`odd <- ${rStr(ODD)}`)
})
// An error inside the app fails the test during which it came up, even when the test's own
// expectations were met.
afterEach(() => expect(app.errors).toEqual([]))
// If the launch itself fails, `app` is still undefined; the `?.` keeps a second error from
// covering the first.
afterAll(() => app?.close())

/** Socrata's catalogue has one address for all portals, so the stand-in must be put in its place. */
async function serveSocrata(length?: number) {
  const portal = await portals.serveSocrata(length)
  // The entry stays in the shared driver until the next call replaces it, so a later test that
  // needs Socrata has to start its own portal through this function.
  web.standIns['https://api.us.socrata.com'] = portal.url
  return portal
}

/**
 * `levels` is keyed by the label of each picker, and the order of the keys is the order of
 * picking. Keep the outer level first: a resource can't be picked before its dataset.
 */
const SERVICES = {
  CKAN: { chip: 'CKAN Portals', levels: { Organization: ODD, Dataset: 'set-130', Resource: ODD } },
  Socrata: { chip: 'Socrata', levels: { Dataset: ODD } },
  OData: { chip: 'OData', levels: { 'Entity set': ODD } },
  SDMX: { chip: 'SDMX', levels: { Dataflow: ODD } },
  Macrostrat: { chip: 'Macrostrat', levels: { Dataset: 'Stratigraphic columns' } },
}

/**
 * Leaves the dialog with a resource chosen and its unfiltered preview read, which is where the
 * callers begin to add filters.
 */
async function openResource(service: keyof typeof SERVICES, { url }: { url: string }) {
  const { chip, levels } = SERVICES[service]
  await web.open(chip)
  await web.addServer(url)
  // One pick has to end before the next begins, because the options of a level depend on the
  // choice above it.
  for (const [level, option] of Object.entries(levels)) await web.pick(level, option)
  await web.previewRows()
}

type Case = {
  name: string
  service: keyof typeof SERVICES
  start(): Promise<portals.StandIn>
  /**
   * Labels as the dialog shows them, followed by as many values as the operator takes: two for
   * "between", several for "is any of".
   */
  filters: [column: string, op: string, ...values: string[]][]
  limit?: number
  /** A column of the preview, and how it begins. */
  preview: [column: string, ...values: string[]]
  /** Conditions on the imported `x`. */
  holds: string
  /**
   * A case without this text must import without any "Warning" in the console.
   */
  warns?: string
}

const CASES: Case[] = [
  {
    name: 'pages with a nested column are bound and cut to the limit',
    service: 'CKAN',
    start: () => portals.serveCkan({ sql: false }),
    filters: [['who', 'is any of', 'Ann Lee', ODD]],
    limit: 2100,
    preview: ['n', '1', '2'],
    holds: 'identical(x$n, 1:2100), x$extra$half == x$n / 2, x$who[10] == odd',
  },
  {
    name: '"on" finds the whole day',
    service: 'CKAN',
    start: portals.serveCkan,
    filters: [['seen', 'on', '2024-01-02']],
    preview: ['n', '4', '5', '6'],
    holds: 'identical(x$n, c(4, 5, 6)), !"_full_text" %in% names(x)',
  },
  {
    name: 'a reply that the portal cut short is warned of',
    service: 'CKAN',
    start: portals.serveCkan,
    filters: [
      ['who', 'is', ODD],
      ['n', '>', '100'],
    ],
    preview: ['n', '110', '120'],
    holds: `nrow(x) == ${portals.CKAN_SQL_CAP}, x$who == odd`,
    warns: `The server sent only ${portals.CKAN_SQL_CAP} rows; more may match.`,
  },
  {
    name: 'pages with nested and missing columns are bound, past an offset of 100000',
    service: 'Socrata',
    // The limit of 120,000 lies above the 100,010 rows, so all of them must come. R by default
    // turns the number 100000 into the text 1e+05, so an offset of that size shows whether the
    // request spells it out in digits.
    start: () => serveSocrata(100_010),
    filters: [],
    limit: 120_000,
    preview: ['place', '{"latitude":"1"}'],
    holds: 'identical(x$n, as.numeric(1:100010)), sum(is.na(x$note)) == 50000, x$place$latitude == "1"',
  },
  {
    name: 'a picked value and a range',
    service: 'Socrata',
    start: serveSocrata,
    filters: [
      ['who', 'is', ODD],
      ['n', 'between', '1', '35'],
    ],
    preview: ['n', '10', '20', '30'],
    holds: 'identical(x$n, c(10, 20, 30)), x$who == odd',
  },
  {
    name: 'short pages go on while there is a next link',
    service: 'OData',
    start: portals.serveOData,
    filters: [
      ['who', 'is', ODD],
      ['n', '≤', '500'],
    ],
    preview: ['n', '10', '20'],
    holds: 'identical(x$n, 1:50 * 10L), x$who == odd',
  },
  {
    name: 'values of the types that the schema names stand without quotes, and texts like them with',
    service: 'OData',
    start: portals.serveOData,
    filters: [
      ['date', 'is', '2024-01-04'],
      ['id', 'is', '0000000A-0000-4000-8000-000000000011'],
      ['at', 'is', '08:00:00'],
      ['code', 'is', '2024-01-04T08:00:00Z'],
    ],
    preview: ['n', '11'],
    holds: 'identical(x$n, 11L)',
  },
  {
    name: 'truth values and times stand without quotes',
    service: 'OData',
    start: portals.serveOData,
    filters: [
      ['odd', 'is', 'true'],
      ['seen', 'is', '2024-01-04T00:00:00Z'],
    ],
    preview: ['n', '10'],
    holds: 'identical(x$n, 10L), x$odd',
  },
  {
    name: 'codes stay codes, a key keeps its dots and "on" is one day',
    service: 'SDMX',
    start: portals.serveSdmx,
    filters: [
      ['WORKTIME', 'is', 'F'],
      ['REF_AREA', 'is', 'NA'],
      ['TIME_PERIOD', 'on', '2024-01-02'],
    ],
    preview: ['OBS_VALUE', '1.1', '2.1'],
    holds: `identical(x$WORKTIME, c("F", "F")), identical(x$REF_AREA, c("NA", "NA")), identical(x$AGE, c("01", "10")),
      identical(x$OBS_VALUE, c(1.1, 2.1)), identical(x$"The title", c(odd, odd)), is.na(x$OBS_STATUS)`,
  },
  {
    name: 'a lithology and a range of ages, in either order',
    service: 'Macrostrat',
    start: portals.serveMacrostrat,
    filters: [
      ['Lithology', 'is', ODD],
      ['Age (Ma)', 'between', '250', '50'],
    ],
    preview: ['col_id', '2'],
    holds: 'inherits(x, "sf"), identical(x$col_id, 2L), x$col_name == odd',
  },
]

// The title is put in front of the case for '%s' to print. `test.for` passes the pair on as one
// argument, which is why the callback skips its first element.
test.for(CASES.map((one) => [`${one.service}: ${one.name}`, one] as const))(
  '%s',
  async ([, { service, start, filters, limit, preview, holds, warns }]) => {
    // Clears the result of the case before, so that an older `x` can't meet the conditions of this
    // one.
    await app.r('x <- NULL')
    await openResource(service, await start())
    for (const filter of filters) await web.addFilter(...filter)
    if (limit) await web.dialog().getByLabel('Row limit').fill(String(limit))
    const [column, ...values] = preview
    // Compares as many rows as the case lists, from the top, and ignores the rest. With `['n',
    // '4', '5', '6']` the first three cells of `n` must be these texts.
    expect((await web.runPreview()).map((row) => row[column]).slice(0, values.length)).toEqual(values)
    // Measured after the preview and before the import, so that warnings of earlier cases don't
    // count for this one.
    const shownBefore = (await consoleText(app)).length
    await web.load('x')
    // `stopifnot` wants every element of each condition to be true, so `x$who == odd` checks all
    // rows. The row count comes first because such a comparison also holds for a table with no
    // rows.
    await app.r(`stopifnot(nrow(x) > 0, ${holds})`)
    const shown = async () => (await consoleText(app)).slice(shownBefore)
    // The warning may reach the console a little after the import has ended, so it is waited for.
    if (warns) await expect.poll(shown).toContain(warns)
    else expect(await shown()).not.toContain('Warning')
  },
)

test("Socrata's key reaches the portal, from the window and from R, and is shown nowhere", async () => {
  const portal = await serveSocrata(1010)
  await openResource('Socrata', portal)
  await web.dialog().getByText('4 columns · 1,010 rows available').waitFor()
  await web.addFilter('seen', 'on', '2024-01-02')
  // The code on display has a mask in place of the key, while the requests checked below must
  // carry the real one.
  expect(await web.code()).toContain('req_headers(`X-App-Token` = "********")')
  expect(await app.page.content()).not.toContain(KEY)
  // A name with a blank in it has to be quoted with backticks in the R code, both when it is
  // assigned and when it is read.
  await web.load('my day')
  expect(await app.r('cat(`my day`$n)')).toBe('4 5 6')
  // Without a fixed order, pages that are fetched one after the other could repeat some rows and
  // miss others.
  expect(portal.requests.at(-1)?.params.get('$order')).toBe(':id')
  // A set of one element proves that all requests had the key: a request without the header would
  // add `undefined` to it.
  expect(new Set(portal.requests.map(({ headers }) => headers['x-app-token']))).toEqual(new Set([KEY]))
  // Looked for once more because the import has run since the first search and may have changed
  // what the page shows.
  expect(await app.page.content()).not.toContain(KEY)
})

describe('the browser', () => {
  // A function, because the body of `describe` runs before `beforeAll` has set `web`.
  const load = () => web.button('Load')

  test('asks how much of a large result to import', async () => {
    await openResource('OData', await portals.serveOData())
    await web.dialog().getByLabel('Variable name').fill('large')
    // A locator is looked up anew at each use, so this one serves both times that the question
    // appears.
    const question = app.page.getByRole('dialog', { name: 'Large result set' })
    await load().click()
    await question.getByRole('button', { name: 'Cancel import' }).click()
    // Cancelling must leave nothing behind in R, not even an empty object.
    expect(await app.r('cat(exists("large"))')).toBe('FALSE')
    await load().click()
    await question.getByRole('button', { name: /^All rows/ }).click()
    await app.page.getByText('large [data.frame]').waitFor()
    await app.r('stopifnot(identical(large$n, 1:1200), sum(!is.na(large$note)) == 20, large$home$zip == 1)')
  })

  test('keeps Enter and Escape inside a picker, and forgets what lay below a changed level', async () => {
    await openResource('CKAN', await portals.serveCkan())
    expect(Object.keys((await web.previewRows())[0] ?? {})).toEqual(['n', 'who', 'seen'])
    await web.dialog().getByLabel('Search all').fill('Neil')
    await web.dialog().getByLabel('Search all').press('Enter')
    expect((await web.runPreview())[0]?.n).toBe('10')

    const { keyboard } = app.page
    await web.button('Dataset').click()
    // Only a part of a long list may be drawn at once; the rest is found by typing.
    expect(await web.dialog().getByRole('option').count()).toBeLessThan(50)
    await keyboard.type('nothing like it')
    // With no match there is nothing to choose, so Enter must leave the dataset as it was and not
    // reach the dialog behind the picker.
    await keyboard.press('Enter')
    await web.dialog().getByText('No matches').waitFor()
    await keyboard.press('Escape')
    await web.dialog().getByPlaceholder('Filter…').waitFor({ state: 'detached' })
    // Escape has closed the picker alone: the dialog is still there, and its choice can still be
    // loaded.
    expect(await load().isEnabled()).toBe(true)

    await web.button('Organization').click()
    await keyboard.type('ORG-2')
    // Two steps down and one up end one below the start. Among the names that match, that is
    // org-20 and not org-2, and typing in capitals must make no difference.
    for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp', 'Enter']) await keyboard.press(key)
    await web.dialog().getByText('Pick a server and work down the list to load data.').waitFor()
    const shown = await Promise.all(
      ['Organization', 'Dataset', 'Resource'].map((level) => web.button(level).innerText()),
    )
    // A new organization empties both levels below it, so Load has nothing to work on.
    expect(shown).toEqual(['org-20', 'Select a dataset', 'Pick dataset first'])
    expect(await load().isEnabled()).toBe(false)
  })

  test('loads nothing while a filter shows what no server would get', async () => {
    await openResource('CKAN', await portals.serveCkan())
    await web.addFilter('n', '=', '50')
    // Without `exact`, the label would also match others that merely contain the word.
    const box = web.dialog().getByLabel('Value', { exact: true })
    await box.press('End')
    // Typed at the end of the box, this makes 50-01-01: it begins like a number but isn't one.
    await app.page.keyboard.type('-01-01')
    await web.dialog().getByText('The filter on n holds no number.').waitFor()
    expect(await load().isEnabled()).toBe(false)
    await box.fill('60')
    expect(await load().isEnabled()).toBe(true)
    // Accepts any quotes and signs between the column and the number, so the check doesn't depend
    // on how the code is laid out.
    expect(await web.code()).toMatch(/"n\W+60/)

    await web.addFilter('seen', 'on')
    const { keyboard } = app.page
    await web.dialog().getByLabel('Value', { exact: true }).last().focus()
    // Two digits fill just a part of a date box. The browser reports such a box as empty, although
    // the user sees something in it.
    await keyboard.type('02')
    await web.dialog().getByLabel('Variable name').focus()
    await web.dialog().getByText('The filter on seen holds no date.').waitFor()
    await web.dialog().getByLabel('Value', { exact: true }).last().focus()
    // Once the digits are gone the filter is plainly empty, and an empty filter doesn't block the
    // import.
    await keyboard.press('Backspace')
    await expect.poll(() => load().isEnabled()).toBe(true)
  })

  test('drops metadata that come after the user has moved on', async () => {
    let answerSlow: (() => void) | undefined
    let isSlowRead = false
    const url = await serve(({ url = '' }, response) => {
      const send = (value: object[]) => response.end(JSON.stringify({ value }))
      // The answer to this request is held back in `answerSlow` until the test releases it, while
      // all others are answered at once.
      if (url.startsWith('/Slow?$top')) answerSlow = () => send([{ slow: 1 }])
      else send(url.startsWith('/?') ? [{ name: 'Slow' }, { name: 'Quick' }] : [{ quick: 1 }])
      // A request for the count of Slow is the sign that the app has read the late answer. `||=`
      // keeps the flag set whatever is asked afterwards.
      isSlowRead ||= url.startsWith('/Slow?$count')
    })
    await web.open('OData')
    await web.addServer(url)
    await web.pick('Entity set', 'Slow')
    // The request has to be hanging before the other set is picked, or nothing would come late.
    await expect.poll(() => answerSlow).toBeDefined()
    await web.pick('Entity set', 'Quick')
    await web.previewRows()
    answerSlow?.()
    // Without this wait the last check could run before the late answer arrives and would then
    // prove nothing.
    await expect.poll(() => isSlowRead).toBe(true)
    expect(await web.runPreview()).toEqual([{ quick: '1' }])
  })

  test('tells the console of a load that fails after the dialog was closed', async () => {
    let refuse: (() => void) | undefined
    const url = await serve(({ url = '' }, response) => {
      // Only a request with `$skip` is held back. All others get the same single record, which
      // serves as the list of sets and as a row of data alike.
      if (url.includes('$skip')) refuse = () => response.writeHead(410).end()
      else response.end(JSON.stringify({ value: [{ name: 'Late' }] }))
    })
    await web.open('OData')
    await web.addServer(url)
    await web.pick('Entity set', 'Late')
    await load().click()
    await expect.poll(() => refuse).toBeDefined()
    // The dialog is closed while the request is still open, so the console is the place left to
    // report the failure.
    await web.close()
    refuse?.()
    await expect.poll(() => consoleText(app)).toContain('HTTP 410')
  })

  test('adds only a server that answers, and only once', async () => {
    const { url, requests } = await portals.serveSdmx()
    // Gives `undefined` as long as the file doesn't exist; the polls below simply try again.
    const stored = () =>
      userFile(app, 'api-servers-sdmx.json')?.servers.map(({ baseUrl }: { baseUrl: string }) => baseUrl)
    const refusal = web.dialog().getByRole('group', { name: 'Add server' }).getByRole('alert')
    await web.open('SDMX')
    await web.tryServer(`${url}/wrong`)
    expect(await refusal.innerText()).toBe('HTTP 404 from SDMX service: No such dataflow')
    await web.addServer(`${url}/`, 'Mine')
    // Added with a slash at the end but stored without it, which is how the same address is
    // recognised as a duplicate further down.
    await expect.poll(stored).toContain(url)
    expect(new Set(requests.map(({ headers }) => headers['accept-language']))).toEqual(new Set(['en']))
    await web.tryServer(url)
    expect(await refusal.innerText()).toBe('That server is already in the list.')
    await web.button('Remove this server').click()
    expect(await web.button('Server').innerText()).toBe('European Central Bank')
    await expect.poll(stored).not.toContain(url)
  })

  test('says why a query is refused, and fills a point from a view one world to the east or from a layer', async () => {
    const map = new MapDriver(app)
    await web.close()
    await cutOffProviders(app)
    await app.r('wells <- sf::st_as_sf(data.frame(x = c(-92, -91), y = c(41, 43)), coords = 1:2, crs = 4326)')
    await map.open()
    await map.add('wells')
    // A longitude of 271 is the same place as 271 - 360 = -89, and -89 is what must stand in the
    // query.
    await map.jumpTo([271, 43], 6)
    await openResource('Macrostrat', await portals.serveMacrostrat())
    await web.addFilter('Latitude (point query)', 'between', '40', '45')
    await web.dialog().getByText("Use '=' for lat").waitFor()
    expect(await load().isEnabled()).toBe(false)
    await web.button('Map view center').click()
    expect(await web.code()).toMatch(/columns\?lat=4[23][\d.]*&lng=-89&format=geojson_bare/)
    expect(await load().isEnabled()).toBe(true)
    await web.dialog().getByLabel('Center of a layer').selectOption('wells')
    // The wells lie at (-92, 41) and (-91, 43), so their centre has the latitude 42 and the
    // longitude -91.5.
    expect(await web.code()).toContain('columns?lat=42&lng=-91.5&format')

    await web.pick('Dataset', 'Paleogeography')
    await web.addFilter('Age (Ma)', '=', '100')
    await web.runPreview()
    expect(await web.preview().innerText()).toBe('Route is closed')
  })
})
