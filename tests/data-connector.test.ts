/*
 * Tests the Data Connector dialog of one launched app against small local servers that take the
 * place of public data services. Manual requests name such a server directly, while the catalogue
 * searches of listed sources are rerouted to it. Tests then load the generated R code and check
 * the grid, the tabs, the R session or the alert in the dialog, and also what the server was
 * asked. Keys and header values must appear as asterisks wherever code or messages are shown. Tabs
 * and R objects stay from test to test.
 */
import { readdirSync, readFileSync } from 'node:fs'
import type { IncomingMessage, RequestListener } from 'node:http'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import { chooseInProjectMenu, consoleText, tabTitles, untilProjectIdle } from './support/core'
import { GridDriver } from './support/grid'
import { entriesOf } from './support/panels'
import { runR } from './support/r'
import { scratchFolder } from './support/scratch'
import { serve } from './support/web-server'
import { zip } from './support/zip'

/**
 * Stored in the user data before the app starts. The values differ, so a check can tell which key
 * was used. NOAA has none, and a test below expects the notice about that.
 */
const KEYS = {
  kaggle_username: 'ada_lovelace',
  kaggle: 'kaggle-key-0123',
  fred: 'fred-key-0123',
  census: 'census-key-0123',
}
const TOKEN = 'manual-token-0123'
const FAILED = 'Failed to fetch catalogue. Check your internet connection.'

let app: App
let grid: GridDriver

beforeAll(async () => {
  // `no_proxy` keeps requests to the local servers away from a proxy that the machine may have
  // configured.
  app = await launchApp({ userDataFiles: { 'api-keys.json': KEYS }, env: { no_proxy: '127.0.0.1' } })
  grid = new GridDriver(app)
})
afterAll(() => app?.close())
afterEach(async () => {
  // Refused loads leave the dialog open, and it would cover the button that the next test clicks.
  // It is closed before the assertion, which may throw.
  if (await dialog().isVisible()) await button('Close').click()
  expect(app.errors).toEqual([])
})

const dialog = () => app.page.getByRole('dialog', { name: 'Data Connector' })
const button = (name: string | RegExp) => dialog().getByRole('button', { name, exact: true })
const code = () => dialog().getByLabel('Generated R code').textContent()
const alert = () => dialog().getByRole('alert').textContent()
const datasetSearch = () => dialog().getByPlaceholder('Search datasets...')

async function open(mode: 'Browse Sources' | 'Manual') {
  await app.page.getByRole('button', { name: 'Data Connector' }).click()
  await button(mode).click()
}

/**
 * Suits only loads that succeed, since it waits for the dialog to go away. Tests of a refusal
 * click Load themselves and read the alert.
 */
async function load() {
  await button('Load').click()
  await dialog().waitFor({ state: 'detached' })
}

/** A server that notes its requests. Texts and bytes are sent as they are, anything else as JSON. */
async function standIn(answer: (url: URL) => { status?: number; body: unknown } | Promise<{ body: unknown }>) {
  // Returned while still empty, and filled as requests come in, so callers can poll it.
  const asked: IncomingMessage[] = []
  const listener: RequestListener = async (request, response) => {
    // Noted before the answer is awaited, so a test can see a request whose answer it is still
    // holding back.
    asked.push(request)
    // A request carries just its path and query, and URL needs some host to parse them.
    const reply: { status?: number; body: unknown } = await answer(new URL(request.url ?? '', 'http://host'))
    const isPlain = typeof reply.body === 'string' || Buffer.isBuffer(reply.body)
    response.writeHead(reply.status ?? 200, { 'Content-Type': isPlain ? 'text/plain' : 'application/json' })
    response.end(isPlain ? reply.body : JSON.stringify(reply.body))
  }
  return { address: await serve(listener), asked }
}

/** Sends the window's searches to a stand-in, with the real host as the first segment of the path. */
async function divertSearches(address: string) {
  await app.page.evaluate((address) => {
    const { stream } = desktopBridge.ai
    // The newest wrapper is called first; the older ones then find nothing to replace.
    desktopBridge.ai.stream = (request, handlers) =>
      stream({ ...request, url: request.url.replace(/^https:\//, address) }, handlers)
  }, address)
}

/**
 * Fills the manual form and stops before Load, so callers can add parameters or expect a refusal.
 * The token goes into every request made this way.
 */
async function fillManual(url: string, format: string, varName: string) {
  await open('Manual')
  await dialog().getByLabel('API URL').fill(url)
  await dialog().getByLabel('Auth header').fill(`Authorization: Bearer ${TOKEN}`)
  await button(format).click()
  await dialog().getByLabel('Variable name').fill(varName)
}

/**
 * Already a string, so the server sends it unchanged as plain text, and the format comes from the
 * chosen button alone.
 */
const POINT = JSON.stringify({
  type: 'FeatureCollection',
  features: [{ type: 'Feature', properties: { town: 'Bern' }, geometry: { type: 'Point', coordinates: [7.4, 46.9] } }],
})

// The CSV is Latin-1, where "ü" is one byte that is not valid UTF-8, so the town is right only if
// the encoding is recognised. The variable names contain a space, which R accepts only in quoted
// form.
test.each([
  ['JSON', [{ town: 'Chur' }], 'Chur', 'from JSON [data.frame]'],
  ['CSV', Buffer.from('town,n\nZürich,1\n', 'latin1'), 'Zürich', 'from CSV [data.frame]'],
  ['GEOJSON', POINT, 'Bern', 'from GEOJSON [sf]'],
])('a manual request for %s sends its header and query, and opens the answer', async (format, body, town, title) => {
  const { address, asked } = await standIn(() => ({ body }))
  // A variable of the user with a likely name. It must still hold "mine" after the load, so the
  // generated code may not leave its own variables behind.
  await app.r('response <- "mine"')
  await fillManual(`${address}/towns`, format, `from ${format}`)
  await dialog().getByLabel('key', { exact: true }).fill('q')
  // The quotes and the space have to survive both the R string and the URL, where they become %22
  // and %20.
  await dialog().getByLabel('value', { exact: true }).fill('a "b"')
  await dialog().getByLabel('Record limit').fill('100')
  // Read now because the dialog is gone after loading. The console must later echo exactly this
  // masked text, although the server receives the real token.
  const shown = await code()
  expect(shown).toContain('req_headers("Authorization" = "********")')
  await load()

  await expect.poll(() => grid.column(1)).toEqual([town])
  expect(await tabTitles(app)).toContain(title)
  expect(asked.map(({ url, headers }) => [url, headers.authorization])).toEqual([
    ['/towns?q=a%20%22b%22&limit=100', `Bearer ${TOKEN}`],
  ])
  expect((await entriesOf(app, 'input')).at(-1)).toBe(`> ${shown}`)
  expect(await app.r('cat(response)')).toBe('mine')
})

test('a GeoTIFF is read in place, without header or tab', async () => {
  const image = readFileSync(await app.r('cat(system.file("ex/elev.tif", package = "terra"))'))
  const headers: unknown[] = []
  // Needs its own server because the raster is fetched in pieces, by range requests.
  const address = await serve((request, response) => {
    headers.push(request.headers.authorization)
    // Some versions of curl drop the question mark.
    if (request.url?.replace(/\?$/, '') !== '/elev.tif') return response.writeHead(404).end()
    // "bytes=0-99" gives first = 0 and last = 99, and the + 1 below is needed because `subarray`
    // excludes its end. Without a range the whole image is sent.
    const [first = 0, last = image.length] = request.headers.range?.match(/\d+/g)?.map(Number) ?? []
    const part = image.subarray(first, last + 1)
    const range = { 'Content-Range': `bytes ${first}-${first + part.length - 1}/${image.length}` }
    response.writeHead(request.headers.range ? 206 : 200, { 'Content-Length': part.length, ...range }).end(part)
  })
  const tabs = await tabTitles(app)
  await fillManual(`${address}/elev.tif`, 'GeoTIFF / COG', 'elev')
  await load()
  expect(await app.r('cat(max(terra::values(elev), na.rm = TRUE)); rm(elev)')).toBe('547')
  // The set holds one `undefined`, which shows both that requests arrived and that none of them
  // carried the header.
  expect(new Set(headers)).toEqual(new Set([undefined]))
  expect(await tabTitles(app)).toEqual(tabs)
})

// The bodies are functions, so files and archives are made only when their test runs. The first
// reply names a GeoJSON file that really exists, so the refusal cannot come from a missing file.
test.each([
  [
    'the name of a local file',
    'GEOJSON',
    () => join(scratchFolder({ 'a.geojson': POINT }), 'a.geojson'),
    'sent no layer',
  ],
  ['an archive', 'CSV', () => zip({ 'a.csv': 'n\n1\n' }), 'not plain text'],
])('%s in place of %s is refused', async (_, format, body, message) => {
  const { address } = await standIn(async () => ({ body: await body() }))
  await fillManual(address, format, 'unwanted')
  await button('Load').click()
  expect(await alert()).toContain(message)
  expect(await app.r('cat(exists("unwanted"))')).toBe('FALSE')
})

test("after a refusal the header's value is nowhere: not in the console, a recording or a project", async () => {
  // The server repeats the token in its error message, so masking the code alone would not be
  // enough.
  const { address } = await standIn(() => ({ status: 401, body: { message: `Unknown token ${TOKEN}` } }))
  // The recording starts before the request, so that the refused code ends up in a recorded tab
  // too.
  await app.page.getByRole('button', { name: /Record/ }).click()
  const recording = app.page.getByRole('dialog')
  await recording.getByRole('button', { name: 'New blank file' }).click()
  await recording.getByRole('checkbox').check()
  await recording.getByRole('button', { name: /Start/ }).click()

  await fillManual(address, 'JSON', 'refused')
  await button('Load').click()
  // The `s` flag lets the dot match line breaks between the status and the message.
  expect(await alert()).toMatch(/401.*Unknown token \*+$/s)
  await button('Cancel').click()
  // Prints the calls that led to the error, which is another way for the header to reach the
  // console.
  await app.run('traceback()')
  expect((await entriesOf(app, 'output')).join('\n')).toMatch(/Authorization.* = "\*{8}"/)
  expect(await consoleText(app)).not.toContain(TOKEN)

  const input = app.page.getByLabel('R console input')
  await input.press('ArrowUp')
  // The second press finds nothing older than traceback(), so the code that Load ran is not in the
  // input history.
  await input.press('ArrowUp')
  expect(await input.inputValue()).toContain('traceback()')

  const bundle = join(app.dir, 'refused.tervikproj')
  await chooseInProjectMenu(app, /^Save.* As/)
  await app.chooseFile(bundle)
  await untilProjectIdle(app)
  // Unpacks the project and searches the bytes of each part. `gzfile` reads compressed and plain
  // files alike, so the token would be found in both. The check for "Authorization" makes sure
  // that the recorded tab really was saved.
  const search = `parts <- unzip("${bundle}")
    holds <- function(file, text) length(grepRaw(text, readBin(gzfile(file, "rb"), "raw", 1e7), fixed = TRUE)) > 0
    tabs <- unlist(jsonlite::read_json("project.json")$ui$session)
    cat(length(parts), "parts, recorded:", any(grepl("Authorization", tabs)), "token:", any(sapply(parts, holds, "${TOKEN}")))`
  expect(await runR(search)).toBe('2 parts, recorded: TRUE token: FALSE')

  const filesHolding = (text: string) =>
    readdirSync(app.userData, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes(text))
      .map(({ name }) => name)
  // Closing and starting again gives the app the occasion to write its state to disk before the
  // files are searched.
  await app.relaunch()
  // Shows that the search can find console text in these files; without it, finding no token would
  // prove little.
  expect(filesHolding('traceback()')).not.toEqual([])
  expect(filesHolding(TOKEN)).toEqual([])
})

test('a curated source gets the key, which R cannot repeat, and a list opens on its table', async () => {
  // These definitions hide the functions of the real packages, which therefore need not be
  // installed. The key function fails on purpose and reports both the key and its length.
  await app.r(`library <- function(...) invisible()
    census_api_key <- function(key, install) stop("Unknown key ", key, " of ", nchar(key))
    ghcnd_search <- function(stationid, ...) list(tmax = data.frame(id = stationid), tmin = NULL)`)
  await open('Browse Sources')
  await button('US Census ACS').click()
  await button('ACS 5-Year Estimates').click()
  // The name comes from the title "ACS 5-Year Estimates", with underscores for what an R name
  // cannot contain.
  expect(await code()).toContain('census_api_key("********", install = FALSE)\nACS_5_Year_Estimates <- get_acs(')
  await button('Load').click()
  // The length is that of the real key, 15 characters, so R did receive it even though its text is
  // masked.
  expect(await alert()).toBe(`Unknown key ******** of ${KEYS.census.length}`)

  await button('NOAA Climate Data').click()
  await button('GHCND Daily Summaries').click()
  await dialog().getByText('This source requires an API key.').waitFor()
  await dialog().getByLabel('Variable name').fill('')
  expect(await button('Load').isDisabled()).toBe(true)
  await dialog().getByLabel('Variable name').fill('central park')
  const echoed = await entriesOf(app, 'input')
  // Enter in the search field must not start a load, so the echoed input has to stay the same.
  await dialog().getByPlaceholder('Search sources...').press('Enter')
  expect(await entriesOf(app, 'input')).toEqual(echoed)
  await load()
  // The result is a list whose `tmin` is NULL, and the tab shows the one table in it.
  await expect.poll(() => grid.column(1)).toEqual(['USW00094728'])
  // Removes the replacement, since later code needs the real `library`. Both names being there
  // shows that the whole list was assigned.
  expect(await app.r('rm(library); cat(names(`central park`))')).toBe('tmax tmin')
})

test('Kaggle: one download gives a tab for each ticked file, and a hostile archive is not unpacked', async () => {
  // Covers an extension in capitals, names without Latin letters, a folder, a tab-separated file
  // and one that is no table.
  const ships = await zip({
    'Train.CSV': 'n\n1\n',
    '船.csv': 'n\n4\n',
    '港.csv': 'n\n5\n',
    'a/test.tsv': 'n\n2\n',
    'more.csv': 'n\n3\n',
    'read.me': '',
  })
  // The library would refuse to write such a name.
  const harmless = await zip({ 'ok.csv': 'n\n1\n', 'zz/escaped': 'x' })
  // Both names have ten characters, so the lengths and offsets inside the archive stay valid.
  // Latin-1 maps each byte to one character and back, which leaves the other bytes unchanged.
  const hostile = Buffer.from(harmless.toString('latin1').replaceAll('zz/escaped', '../escaped'), 'latin1')
  const { address, asked } = await standIn(({ pathname, searchParams }) => {
    if (pathname.includes('/download/')) return { body: pathname.endsWith('big-ships') ? ships : hostile }
    if (searchParams.get('search') === 'sports') return { status: 401, body: '' }
    // The second dataset has no title, so its button is labelled with its `ref`.
    return {
      body: [{ ref: 'ada/big-ships', title: 'Ships', subtitle: 'Afloat', totalBytes: 2048 }, { ref: 'eve/trap' }],
    }
  })
  await divertSearches(address)
  // The search is sent by the window but the download by R, so each has to be pointed at the
  // server separately.
  await app.r(`Sys.setenv(TERVIK_KAGGLE = "${address}")`)
  await open('Browse Sources')
  await button('Kaggle LIVE').click()
  await button('eve/trap').waitFor()
  await button('Sports').click()
  expect(await alert()).toBe('Kaggle API error: 401 Unauthorized')
  await button('Healthcare').click()
  await button('eve/trap').waitFor()
  // The Healthcare topic stays chosen, so the typed text is added to its words. The ampersand must
  // be encoded, or it would end the search parameter.
  await datasetSearch().fill('a&b')
  const path = '/www.kaggle.com/api/v1/datasets/list?search='
  await expect
    .poll(() => asked.map(({ url }) => url))
    .toEqual(
      ['data', 'sports', 'healthcare%20medicine', 'healthcare%20medicine%20a%26b'].map(
        (term) => `${path}${term}&page_size=20&sort_by=votes`,
      ),
    )

  await button('Ships Afloat · 2.0 KB').click()
  await dialog().getByLabel('more.csv').uncheck()
  expect(await dialog().getByLabel('read.me').isDisabled()).toBe(true)
  await dialog().getByLabel('Variable prefix').fill('ship')
  expect(await code()).toContain('req_auth_basic("ada_lovelace", "********")')
  await load()
  // The tab in front is that of a/test.tsv, the last of the four files.
  await expect.poll(() => grid.column(1)).toEqual(['2'])
  // Names without usable characters become "data", and the second of them gets "_2" so that it
  // does not replace the first.
  const names = ['ship_Train', 'ship_data', 'ship_data_2', 'ship_a_test']
  expect((await tabTitles(app)).slice(-4)).toEqual(names.map((name) => `${name} [data.frame]`))
  expect(await app.r('cat(ship_data$n, ship_data_2$n)')).toBe('4 5')
  // Four tables come from one archive, which is fetched once.
  expect(asked.filter(({ url }) => url?.includes('/download/'))).toHaveLength(1)
  // Basic authentication is the Base64 form of "user:key". Searches and the download must both
  // send it.
  const basic = `Basic ${btoa(`${KEYS.kaggle_username}:${KEYS.kaggle}`)}`
  expect(new Set(asked.map(({ headers }) => headers.authorization))).toEqual(new Set([basic]))

  await open('Browse Sources')
  await button('eve/trap').click()
  await dialog().getByLabel('ok.csv').waitFor()
  await button('Load').click()
  expect(await alert()).toContain('Nothing was unpacked')
  // The ordinary ok.csv must be missing as well, because one bad name refuses the archive as a
  // whole.
  expect(await app.r('cat(length(list.files(tempdir(), "escaped|ok.csv", recursive = TRUE)))')).toBe('0')
})

// Each case gives the first request expected, a catalogue with one entry, the label of its row, an
// error body with the alert it leads to, and the code that choosing the row must produce.
test.each([
  {
    source: 'FRED — Federal Reserve',
    first: `/api.stlouisfed.org/fred/series/search?search_text=GDP&api_key=${KEYS.fred}&file_type=json&limit=20`,
    reply: (title: string) => ({ seriess: [{ id: 'ID', title, observation_start: '1947', observation_end: '2024' }] }),
    row: (title: string) => `ID — ${title} 1947 to 2024`,
    refusal: [{ error_message: `Bad key ${KEYS.fred}` }, 'Bad key ********'],
    written: 'fredr_set_key("********")\nID_fast <- fredr(\n  series_id = "ID"\n)',
  },
  {
    source: 'NYC Open Data',
    first: '/data.cityofnewyork.us/api/catalog.json?q=a&limit=20&only=dataset',
    reply: (name: string) => ({ results: [{ resource: { id: 'ab-12', name } }] }),
    row: (name: string) => name,
    refusal: [{ code: 'not_found' }, FAILED],
    written: 'fast <- read.socrata(\n  "https://data.cityofnewyork.us/resource/ab-12.json"\n)',
  },
  {
    source: 'Canada Open Data',
    first: '/open.canada.ca/data/en/api/3/action/package_search?q=environment&rows=20',
    reply: (title: string) => ({ result: { results: [{ id: 'c', title, notes: 'Lakes' }] } }),
    row: (title: string) => `${title} Lakes`,
    refusal: [{ success: false }, FAILED],
    written: '# No downloadable resource URL found for this dataset',
  },
])(
  '$source: results, an error status and an overtaken answer',
  async ({ source, first, reply, row, refusal, written }) => {
    let answerSlow = () => {}
    // Keeps the resolver outside the promise, so the test decides when the slow answer is sent.
    const slow = new Promise<void>((resolve) => {
      answerSlow = resolve
    })
    const { address, asked } = await standIn(({ searchParams }) => {
      // The search term is the first parameter in all three services, whatever its name is.
      const [term = ''] = searchParams.values()
      if (term === 'broken') return { status: 400, body: refusal[0] }
      return term === 'slow' ? slow.then(() => ({ body: reply(term) })) : { body: reply(term) }
    })
    await divertSearches(address)
    await open('Browse Sources')
    await button(`${source} LIVE`).click()
    await expect.poll(() => asked[0]?.url).toBe(first)
    await datasetSearch().fill('broken')
    // The first service explains its error and repeats the key, which must be masked. The others
    // send no message, so the general text appears.
    expect(await alert()).toBe(refusal[1])

    await datasetSearch().fill('slow')
    // The slow request must have arrived before the next term is typed; otherwise there would be
    // no late answer to ignore.
    await expect.poll(() => asked.at(-1)?.url).toContain('=slow')
    await datasetSearch().fill('fast')
    await button(row('fast')).waitFor()
    // The late answer comes when the newer results are already shown, and it must not replace
    // them.
    answerSlow()
    await button(row('fast')).click()
    expect(await code()).toContain(written)
    expect(await button(row('slow')).count()).toBe(0)
    // The Canadian entry has no resource, so its code is a mere comment and there is nothing to
    // load.
    expect(await button('Load').isDisabled()).toBe(written.startsWith('#'))
  },
)

test('a city portal without a catalogue at the first address is asked at the second', async () => {
  const catalogue = { results: [{ resource: { id: 'ab-12', name: 'Trees' } }] }
  // Only paths that end in "/v1" get a catalogue, so the row appears only if a 404 leads to
  // another attempt.
  const { address, asked } = await standIn(({ pathname }) =>
    pathname.endsWith('/v1') ? { body: catalogue } : { status: 404, body: '' },
  )
  await divertSearches(address)
  await open('Browse Sources')
  await button('Chicago Data Portal LIVE').click()
  await button('Trees').waitFor()
  expect(asked.at(-1)?.url).toBe(
    '/data.cityofchicago.org/api/catalog/v1?q=a&limit=20&only=datasets&search_context=data.cityofchicago.org',
  )
})

test("a Canadian result's first usable resource is read in its own format", async () => {
  // Two servers are needed: the window asks the portal for the catalogue, while R fetches the data
  // from the address given there.
  const data = await standIn(({ pathname }) => ({ body: pathname === '/json' ? [{ lake: 'Erie' }] : 'lake\nHuron\n' }))
  // The PDF entry comes first and has no address, so it has to be passed over. The format in
  // capitals becomes the path, as in "/json".
  const found = (format: string) => ({
    id: format,
    title: `As ${format}`,
    resources: [{ format: 'PDF' }, { format, url: `${data.address}/${format.toLowerCase()}` }],
  })
  const portal = await standIn(() => ({ body: { result: { results: [found('JSON'), found('CSV')] } } }))
  await divertSearches(portal.address)
  await open('Browse Sources')
  await button('World Bank').click()
  await button('Canada Open Data LIVE').click()
  await button('As JSON').click()
  await load()
  await expect.poll(() => grid.column(1)).toEqual(['Erie'])
  // The source is not chosen again, so the dialog must have kept its results while it was closed.
  await open('Browse Sources')
  await button('As CSV').click()
  await load()
  await expect.poll(() => grid.column(1)).toEqual(['Huron'])
})
