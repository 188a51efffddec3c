/*
 * Checks the R code that the connector's builders write, along with variable names and the search
 * for sources. Whole templates are judged by R's own parser, so layout and the style of quoting
 * don't count; details such as key lines and optional arguments are matched as text. Most cases
 * that go through the parser put a hostile text into the fields, which must come out as one string
 * and never as code. The tests that call runR need a working R.
 */
import { expect, test } from 'vitest'
import { runR } from '../../../tests/support/r'
import { toRVarName } from '../var-name'
import { buildKaggleCode, fileVarNames } from './kaggle'
import { buildDynamicCode } from './live-code'
import { buildManualCode, type ManualRequest } from './manual-code'
import { SOURCES, sourcesByCategory } from './sources/catalogue'

/**
 * Holds what could end a string or a name early: a double quote, a backslash, a line break, a
 * backtick and a single quote, with a call to quit between them that would run if any of them did.
 */
const HOSTILE = 'a"b\\c\n`); quit(); (\''
/**
 * An R raw string takes everything up to its closing mark literally, so the expected side needs no
 * escaping that could share a mistake with the code under test.
 */
const raw = (text: string) => `r"---(${text})---"`
const H = raw(HOSTILE)

/** R's parser judges whether each pair of texts is the same code. */
async function expectSameCode(pairs: (readonly [actual: string, expected: string])[]) {
  // Five dashes, since the code inside may hold raw strings with three, whose closing mark would
  // otherwise end this one.
  const literal = (code: string) => `r"-----(${code})-----"`
  const script = [
    'same <- function(a, b) if (!identical(str2expression(a), str2expression(b))) cat(a, "is not", b, "", sep = "\\n")',
    ...pairs.map((pair) => `same(${pair.map(literal).join(', ')})`),
  ]
  // The script prints only the pairs that differ, so a failure shows both codes and success is
  // empty output.
  expect(await runR(script.join('\n'))).toBe('')
}

/**
 * Each dataset carries its source's package along, because the library line that the templates
 * begin with depends on it.
 */
const DATASETS = SOURCES.flatMap(({ datasets, rPackage }) => datasets.map((dataset) => ({ ...dataset, rPackage })))

function datasetOf(id: string) {
  const found = DATASETS.find((dataset) => dataset.id === id)
  if (!found) throw new Error(`No dataset ${id}`)
  return found
}

/** `typed` gives what a text field becomes: its first argument by default, its second when it holds the hostile text. */
function expectedCalls(typed: (initial: string, hostile?: string) => string): Record<string, string> {
  // Both dates are text fields, so each goes through typed: the plain run keeps the two defaults
  // and the hostile run puts H in both places.
  const dates = (start: string, end: string) => `${start} = ${typed('"2020-01-01"')}, ${end} = ${typed('"2020-12-31"')}`
  const water = (state: string, parameter: string, service: string) =>
    `readNWISdata(stateCd = "${state}", parameterCd = ${parameter}, service = "${service}", ${dates('startDate', 'endDate')})`
  const canada = (code: string) =>
    `get_census(dataset = "${code}", regions = list(PR = c("35")), vectors = c(${typed(`"v_${code}_1"`)}), level = "CSD")`
  const osm = (place: string, feature: string) =>
    `osmdata_sf(add_osm_feature(opq(bbox = ${typed(`"${place}"`)}), ${feature}))`
  return {
    acs5: `get_acs(geography = "county", variables = c(${typed('"B01003_001"')}), year = 2022, survey = "acs5")`,
    acs1: `get_acs(geography = "state", variables = c(${typed('"B01003_001"')}), year = 2022, survey = "acs1")`,
    dec2020: `get_decennial(geography = "county", variables = c(${typed('"P1_001N"')}), year = 2020, sumfile = "pl")`,
    dec2010: `get_decennial(geography = "county", variables = c(${typed('"P001001"')}), year = 2010)`,
    tigris_states: 'states(year = 2022)',
    tigris_counties: 'counties(year = 2022)',
    tigris_tracts: `tracts(state = "CA", ${typed('', `county = ${H},`)} year = 2022)`,
    tigris_zctas: 'zctas(year = 2022)',
    tigris_roads: `roads(state = "CA", county = ${typed('"037"')}, year = 2022)`,
    ca21: canada('CA21'),
    ca16: canada('CA16'),
    nwis_dv: water('CO', '"00060"', 'dv'),
    nwis_wq: water('CO', typed('"00300"'), 'qw'),
    nwis_gwl: water('CA', '"72019"', 'gwlevels'),
    noaa_ghcnd: `ghcnd_search(stationid = ${typed('"USW00094728"')}, var = c(${typed('"TMAX", "TMIN", "PRCP"')}),
      ${dates('date_min', 'date_max')})`,
    noaa_normals: `ncdc(datasetid = "NORMAL_DLY", stationid = ${typed('"GHCND:USW00094728"')},
      startdate = "1991-01-01", enddate = "2020-12-31", limit = 1000)$data`,
    wb_indicators: `wb_data(indicator = c(${typed('"NY.GDP.MKTP.CD"')}), country = c(${typed('"USA", "CAN", "MEX"')}),
      start_date = ${typed('2000')}, end_date = ${typed('2023')})`,
    osm_roads: osm('Toronto, Canada', 'key = "highway", value = "primary"'),
    osm_buildings: osm('Vancouver, Canada', 'key = "building"'),
    osm_pois: osm('Chicago, Illinois', 'key = "amenity", value = "restaurant"'),
    osm_water: osm('Minnesota', 'key = "natural", value = "water"'),
    arcgis_layer: `esri2sf(${typed('""', `${H}, where = ${H}`)})`,
  }
}

test('every template parses to its call, with its defaults and with quotes and line breaks in its fields', async () => {
  const plain = expectedCalls((initial) => initial)
  // The default applies where typed got a single argument. The county of tigris_tracts gets two,
  // as an empty field leaves the argument out while a filled one adds it.
  const hostile = expectedCalls((_, written = H) => written)
  // Fails when a dataset is added, removed or moved without its expected call, so no template goes
  // unchecked.
  expect(DATASETS.map(({ id }) => id)).toEqual(Object.keys(plain))
  await expectSameCode(
    DATASETS.flatMap(({ id, params, rPackage, buildCode }) => {
      // Select fields are left out and fall back to their defaults; only what a user can type
      // freely is made hostile.
      const typed = Object.fromEntries(params.filter(({ type }) => type !== 'select').map(({ id }) => [id, HOSTILE]))
      return [
        [buildCode({}, 'x', {}), `library(${rPackage}); x <- ${plain[id]}`],
        [buildCode(typed, 'my data', {}), `library(${rPackage}); \`my data\` <- ${hostile[id]}`],
      ] as const
    }),
  )
})

// A string must occur somewhere in the code, while a pattern can also tie down the order of its
// parts. The cases cover blank items in lists, keys, mapped choices and boxes: " b ,, a" gives
// c("b", "a"), and a bbox of four numbers becomes a vector, whereas "1, 2, 3, Rome" stays a place
// name.
test.each([
  ['acs1', { geography: 'metropolitan statistical area', state: 'NY' }, /"cbsa",.*state = "NY",\n {2}year/s],
  ['acs5', { variables: ' , ,' }, 'variables = c(),'],
  ['acs5', { variables: ' b ,, a' }, 'variables = c("b", "a"),'],
  ['acs5', {}, 'library(tidycensus)\ncensus_api_key("k\\"1", install = FALSE)\nx <- '],
  ['ca16', { province: '10 - Quebec' }, /^options\(cancensus.api_key = "k2"\)$.*PR = c\("24"\)/ms],
  ['noaa_normals', { period: '1981-2010' }, /^options\(noaakey = "k3"\)$.*"1981-01-01".*"2010-12-31"/ms],
  ['tigris_counties', { state: 'TX' }, 'counties(state = "TX", year = 2022)'],
  ['osm_roads', { highway: '(all)' }, 'add_osm_feature(key = "highway") |>'],
  ['osm_water', { waterType: 'waterway' }, 'add_osm_feature(key = "waterway") |>'],
  ['osm_pois', { bbox: ' -79.6, 43.5 -79.1,44' }, 'opq(bbox = c(-79.6, 43.5, -79.1, 44))'],
  ['osm_pois', { bbox: '1, 2, 3, Rome' }, 'opq(bbox = "1, 2, 3, Rome")'],
])('%s with %j', (id, params, expected) => {
  expect(datasetOf(id).buildCode(params, 'x', { census: 'k"1', cancensus: 'k2', noaa: 'k3' })).toMatch(expected)
})

// The part can depend on the fields: osm_water gives polygons by default but lines for a
// coastline. Undefined means that the result has no part to take.
test.each([
  ['osm_roads', {}, '$osm_lines'],
  ['osm_buildings', {}, '$osm_polygons'],
  ['osm_pois', {}, '$osm_points'],
  ['osm_water', {}, '$osm_polygons'],
  ['osm_water', { waterType: 'coastline' }, '$osm_lines'],
  ['noaa_ghcnd', {}, '[[1]]'],
  ['noaa_normals', {}, undefined],
])('the table of %s with %j is at %s', (id, params, part) => expect(datasetOf(id).tablePart(params)).toBe(part))

test('what a catalogue answers stays text in the code', async () => {
  // Builds the code for one result whose id and address are both hostile. An unknown source id
  // gives empty text, which then fails the comparison.
  const live = (id: string, params: Record<string, string>, keys: Record<string, string>) => {
    const result = { id: HOSTILE, label: '', description: '', url: HOSTILE }
    return (
      SOURCES.filter((source) => source.id === id).map((s) => buildDynamicCode(s, result, params, 'next', keys))[0] ??
      ''
    )
  }
  await expectSameCode([
    [live('nyc_opendata', {}, {}), `library(RSocrata); \`next\` <- read.socrata(${H})`],
    [
      live('chicago_data', {}, { socrata: HOSTILE }),
      `library(RSocrata); \`next\` <- read.socrata(${H}, app_token = ${H})`,
    ],
    [
      live('fred', { endDate: HOSTILE }, {}),
      `library(fredr); \`next\` <- fredr(series_id = ${H}, observation_end = as.Date(${H}))`,
    ],
    [
      live('fred', { startDate: '2000-01-01' }, { fred: HOSTILE }),
      `library(fredr); fredr_set_key(${H}); \`next\` <- fredr(series_id = ${H}, observation_start = as.Date("2000-01-01"))`,
    ],
  ])

  // The ref also tries to climb out of its folder with "..", and the capital extension must still
  // find its reader.
  const kaggle = buildKaggleCode(`o/../${HOSTILE}`, [`${HOSTILE}.CSV`], 'my set', { kaggle: HOSTILE })
  // Looks at three things: whether quit occurs as a name anywhere in the parsed code, the third
  // expression, which sets tmp_dir, and the variables of the last one, which loads the file.
  const judge = `code <- str2expression(r"-----(${kaggle})-----")
    cat("quit" %in% all.names(code), format(code[[3]]), all.vars(code[[length(code)]]))`
  // Each character of the slug that is not a letter, digit or underscore became one underscore, so
  // "../a" turned into "___a" and the folder stays directly under tempdir().
  expect(await runR(judge)).toBe(
    'FALSE tmp_dir <- file.path(tempdir(), "kaggle____a_b_c_____quit______") my set_a_b_c_quit tmp_dir',
  )
})

/**
 * The smallest request that makes code; each case below overrides only the fields it is about.
 */
const REQUEST: ManualRequest = { url: 'u', authHeader: '', queryRows: [], format: 'json', recordLimit: 0, varName: 'x' }

// Masked code shows stars in place of the header's value. " X-Key : a:b " is split at its first
// colon, and a text without a colon is taken as a bearer token. A row with an empty key is
// dropped, but one with an empty value stays.
test.each<[Partial<ManualRequest>, string | RegExp]>([
  [{ url: '' }, /^# Enter a URL to generate code$/],
  [{}, 'request("u") |>\n    req_error(body = tervik_refusal) |>\n    req_perform()'],
  [{ authHeader: ' X-Key : a:b ' }, 'req_headers("X-Key" = "********")'],
  [{ authHeader: 'token' }, 'req_headers("Authorization" = "Bearer ********")'],
  [
    { queryRows: ['', 'a"'].map((key) => ({ id: key, key, value: '' })), recordLimit: 100 },
    'req_url_query("a\\"" = "", limit = 100)',
  ],
  [
    { format: 'geotiff', url: 'HTTPS://a/b.tif', authHeader: 'k' },
    /requests\nx <- tervik_open_raster\("HTTPS:\/\/a\/b.tif"\)$/,
  ],
  [{ format: 'geotiff', url: '/data/b.tif' }, 'terra::rast("/data/b.tif")'],
])('the shown code of a manual request with %j', (fields, expected) => {
  expect(buildManualCode({ ...REQUEST, ...fields }, { masked: true })).toMatch(expected)
})

test('variable names', () => {
  const names = ['train.csv', '2019 data.csv', '_a__b_', '...', 'U.S. Population'].map(toRVarName)
  // "2019 data.csv" gets a prefix because an R name can't start with a digit, "..." has nothing
  // left and falls back to data, and "U.S. Population" loses what follows its last dot as if it
  // were an extension.
  expect(names).toEqual(['train', 'data_2019_data', 'a_b', 'data', 'U_S'])
  // "a.csv" and "a.json" both come down to x_a, so the second one gets a number.
  expect(fileVarNames(['data/train.csv', 'a.csv', 'a.json'], 'x')).toEqual(['x_data_train', 'x_a', 'x_a_2'])
})

test('sources are found by label, description or category', () => {
  // Keeps the ids grouped by category, so the cases also check that categories without a match are
  // left out.
  const ids = (search: string) => sourcesByCategory(search).map(({ sources }) => sources.map(({ id }) => id))
  expect(ids('').flat()).toHaveLength(14)
  expect(ids('GEOSPATIAL')).toEqual([['osm', 'arcgis']])
  expect(ids('canad')).toEqual([['cancensus'], ['canada_opendata']])
  expect(ids('5-Year')).toEqual([])
})
