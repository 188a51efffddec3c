/*
 * Checks the table and grid providers against a small imitation of an ERDDAP server, both through
 * their own requests and by running the R code they generate. Requests are routed by path to fixed
 * rows, info tables or a computed grid, and a refusal thrown anywhere on the way becomes an HTTP
 * error. Since preview and R read from the same server, their results can be held against the same
 * expected stations.
 */
import { beforeAll, expect, test } from 'vitest'
import type { Bbox } from '@/core/r/protocol'
import { filter, queryOf } from '../../../tests/support/queries'
import { fetchDirectly, runReaders } from '../../../tests/support/readers'
import { serve } from '../../../tests/support/web-server'
import { fieldKind } from '../web/query'
import { erddapProvider as tables } from './erddap'
import { erddapGridProvider as grids } from './erddap-grid'

/**
 * Each odd character can break a step if it is not escaped: the quotes end a literal, & splits the
 * query, # starts a fragment, and the newline defeats a regex dot. %ab is not valid UTF-8 by
 * itself, so decoding once too often throws.
 */
const ODD = 'Pier "7" & 50%ab #2\nnorth'
const COLUMNS = ['station', 'depth', 'time']
/**
 * The first two stations differ only where an unescaped regex dot would match both. The times lie
 * one second before 2005-01-01, within it, and exactly at its end.
 */
const ROWS = [
  ['a.b', 1, '2004-12-31T23:59:59Z'],
  ['axb', 5, '2005-01-01T12:00:00Z'],
  [ODD, 9, '2005-01-02T00:00:00Z'],
]

const INFO_COLUMNS = ['Row Type', 'Variable Name', 'Attribute Name', 'Data Type', 'Value']
/**
 * The time variable has no unit and must be recognised by name, whereas logged must be recognised
 * by its unit. The latitude range runs from high to low, so reading it has to put the ends in
 * order.
 */
const INFO: Record<string, string[][]> = {
  buoys: [
    ['variable', 'station', '', 'String', ''],
    ['variable', 'depth', '', 'ushort', ''],
    ['variable', 'time', '', 'double', ''],
    ['variable', 'logged', '', 'double', ''],
    ['attribute', 'logged', 'units', 'String', 'seconds since 1970-01-01T00:00:00Z'],
  ],
  sst: [
    ['attribute', 'NC_GLOBAL', 'time_coverage_start', 'String', '2020-01-01T00:00:00Z'],
    ['attribute', 'NC_GLOBAL', 'time_coverage_end', 'String', '2020-12-31T00:00:00Z'],
    ['dimension', 'time', '', 'double', 'nValues=366, evenlySpaced=true, averageSpacing=1 day'],
    ['dimension', 'depth', '', 'double', 'nValues=1, onlyValue=0.0'],
    ['dimension', 'latitude', '', 'float', 'nValues=121, evenlySpaced=true, averageSpacing=-1.0'],
    ['attribute', 'latitude', 'actual_range', 'float', '60.0, -60.0'],
    ['dimension', 'longitude', '', 'float', 'nValues=360, evenlySpaced=true, averageSpacing=1.0E0'],
    ['attribute', 'longitude', 'actual_range', 'float', '0.0, 359.0'],
    ['variable', 'temp', '', 'double', ''],
    ['attribute', 'temp', 'long_name', 'String', 'Sea "Surface"\nTemperature'],
  ],
}

class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    // JSON.stringify escapes quotes inside the message, so a reader has to undo that to show the
    // text as it was, which the last grid check expects.
    super(`Error {\n    code=${status};\n    message=${JSON.stringify(message)};\n}\n`)
  }
}

function meets(row: (string | number)[], constraint: string): boolean {
  // =~ must come first among the operators, or it would be read as = followed by a literal
  // starting with ~. The s flag lets the literal contain a newline.
  const [, name = '', op = '', literal = ''] = /^(\w+)(=~|[<>]?=|[<>])(.*)$/s.exec(constraint) ?? []
  const value = row[COLUMNS.indexOf(name)] ?? ''
  // Comparing times as text gives the right order because the ISO texts all run from year down to
  // second.
  if (name === 'time') return op === '<=' ? value <= literal : op === '>=' && value >= literal
  // Text columns need a quoted literal and number columns a bare one, so depth="9" is refused
  // while depth=9 passes.
  if (literal.startsWith('"') !== (typeof value === 'string')) throw new Refusal(400, `Bad value in ${constraint}`)
  const wanted = typeof value === 'string' ? literal.slice(1, -1).replaceAll('\\"', '"') : Number(literal)
  // The pattern has to match the whole value, so a search for a part needs its own wildcards on
  // both sides.
  if (op === '=~') return new RegExp(`^(?:${wanted})$`, 's').test(String(value))
  // The actual relation is looked for among the operator's characters: 5 against 9 gives <, which
  // is found in < and <= but not in > or >=.
  return op.includes(value < wanted ? '<' : value > wanted ? '>' : '=')
}

function tableRows(parts: string[]) {
  const limit = Number(/^orderByLimit\("(\d+)"\)$/.exec(parts.at(-1) ?? '')?.[1] ?? Infinity)
  // The first part names the columns and the last one holds the limit, so only the parts between
  // them are constraints.
  const rows = ROWS.filter((row) => parts.slice(1, -1).every((constraint) => meets(row, constraint)))
  if (rows.length === 0) throw new Refusal(404, 'Not Found: Your query produced no matching results. (nRows = 0)')
  return rows.slice(0, limit)
}

/** Each cell's value tells its place, with more digits than single precision keeps. */
function asciiGrid(query: string): string {
  const span = String.raw`\[\((.+)\):(\d+):\((.+)\)\]`
  const [, time = '', ...ends] = new RegExp(String.raw`^temp\[\((.+)\)\]\[0\]${span}${span}$`).exec(query) ?? []
  if (!/^(last|2020-)/.test(time)) throw new Refusal(404, `Start="${time}" is outside of the axis`)
  // Latitude is asked for from north to south, longitude from west to east. The skipped entry is
  // the longitude stride, as one stride serves both axes here.
  const [north = 0, stride = 1, south = 0, west = 0, , east = 0] = ends.map(Number)
  // Both ends count: from -60 to 60 at stride 4 there are 120 / 4 + 1 = 31 steps.
  const steps = (from: number, to: number) => [...Array(Math.floor((to - from) / stride) + 1).keys()]
  const [columns, rows] = [steps(west, east), steps(south, north)]
  // With west 0, north 60 and stride 4, column 1 of row 2 holds 4 * 1000 + 60 - 8 + 0.0001 =
  // 4052.0001. Single precision would lose the last digit.
  const cell = (column: number, row: number) => (west + column * stride) * 1000 + north - row * stride + 0.0001
  return [
    `ncols ${columns.length}\nnrows ${rows.length}\nxllcenter ${west}\nyllcenter ${north - (rows.length - 1) * stride}`,
    `cellsize ${stride}\nnodata_value -9999999`,
    ...rows.map((row) => columns.map((column) => cell(column, row)).join(' ')),
  ].join('\n')
}

function answer(path: string, query: string): string {
  // This looks at the raw query, so it must run before decoding, which brings such characters
  // back.
  if (/[[\]"<>]/.test(query)) throw new Refusal(400, 'Invalid character found in the request target')
  const table = (columnNames: string[], rows: unknown[]) => JSON.stringify({ table: { columnNames, rows } })
  // Splitting comes before decoding, so an encoded & within a value does not cut it in two.
  const parts = query.split('&').map(decodeURIComponent)
  const info = INFO[/^\/info\/(\w+)\/index\.json$/.exec(path)?.[1] ?? '']
  if (info) return table(INFO_COLUMNS, info)
  if (path === '/tabledap/buoys.json') return table(COLUMNS, tableRows(parts))
  if (path === '/griddap/sst.esriAscii') return asciiGrid(parts.join('&'))
  if (path === '/tabledap/buoys.csvp') {
    const lines = tableRows(parts).map(([station, depth]) => `"${String(station).replaceAll('"', '""')}",${depth}\n`)
    return `station,depth (m)\n${lines.join('')}`
  }
  // An unknown path or dataset gets a reply without a table, which is how the dataset named gone
  // ends up as not queryable.
  if (path !== '/tabledap/allDatasets.json') return '{}'
  const listed = query.includes('%22grid%22') ? [['sst', 'Sea']] : [['allDatasets', 'All'], ['buoys']]
  return table(['datasetID', 'title'], listed)
}

async function serveErddap() {
  const baseUrl = await serve((request, response) => {
    const [path = '', query = ''] = (request.url ?? '').split('?')
    try {
      // The answer is worked out before end is called, so when it throws, nothing has been sent
      // and the status can still be set.
      response.end(answer(path, query))
    } catch (error) {
      response.writeHead(error instanceof Refusal ? error.status : 500).end(String(error))
    }
  })
  return { baseUrl, apiKeys: {} }
}

beforeAll(fetchDirectly)

test('tables: preview and R get the same rows under every kind of constraint', { timeout: 120_000 }, async () => {
  const ctx = await serveErddap()
  const sel = { dataset: 'buoys' }
  expect(await tables.listLevel('dataset', {}, ctx)).toEqual([{ value: 'buoys', label: 'buoys' }])
  expect((await tables.getMetadata(sel, ctx)).fields.map(({ type }) => fieldKind(type))).toEqual([
    'text',
    'numeric',
    'timestamp',
    'timestamp',
  ])
  expect(await tables.getMetadata({ dataset: 'gone' }, ctx)).toMatchObject({ queryable: false })
  expect(await tables.distinctValues?.(sel, 'station', ctx)).toEqual(['a.b', 'axb', ODD])
  // No row is deeper than 9, so the server replies 404 with nRows = 0, and the preview must turn
  // that into an empty list. The 400 in the next check must surface as an error instead.
  expect(await tables.preview(sel, queryOf(filter('depth', 'gt', '9')), ctx)).toEqual([])
  await expect(tables.preview(sel, queryOf(filter('depth', 'is', '9')), ctx)).rejects.toThrow('HTTP 400 from ERDDAP')

  const cases = [
    [{ ...queryOf(), limit: 2 }, ['a.b', 'axb']],
    [queryOf(filter('station', 'is', ODD)), [ODD]],
    [queryOf(filter('station', 'isAnyOf', 'a.b', ODD)), ['a.b', ODD]],
    [queryOf(filter('station', 'contains', '.')), ['a.b']],
    [queryOf(filter('depth', 'between', ' 5', '9'), filter('depth', 'lt', '9')), ['axb']],
    [queryOf(filter('time', 'on', '2005-01-01')), ['axb']],
    [queryOf(filter('time', 'after', '2005-01-01')), [ODD]],
  ] as const
  // The codes are keyed by case number, so one run covers them all and each outcome is found again
  // by its index.
  const codes = cases.map(([query], i) => [i, `${tables.buildCode(sel, query, 'x', ctx)}; I(x$station)`])
  const outcomes = await runReaders(Object.fromEntries(codes))
  for (const [i, [query, stations]] of cases.entries()) {
    expect((await tables.preview(sel, query, ctx)).map(({ station }) => station)).toEqual(stations)
    expect(outcomes[i]?.value).toEqual(stations)
  }
})

test('grids: every cell lands in its place with all its digits', { timeout: 120_000 }, async () => {
  const ctx = await serveErddap()
  expect(await grids.listLevel('dataset', {}, ctx)).toEqual([{ value: 'sst', label: 'Sea' }])
  expect(await grids.listLevel('variable', { dataset: 'sst' }, ctx)).toEqual([
    { value: 'temp', label: 'temp — Sea "Surface"\nTemperature' },
  ])
  const { imageExport, downloadCode } = await grids.getMetadata({ dataset: 'sst', variable: 'temp' }, ctx)
  expect(imageExport).toMatchObject({
    pixelType: 'F64',
    extent4326: [0, -60, 359, 60],
    time: { default: '2020-12-31T00:00:00Z', extent: '2020-01-01T00:00:00Z – 2020-12-31T00:00:00Z' },
  })
  // The R code rebuilds each expected value from the cell's own coordinates, so a flipped, shifted
  // or rounded grid fails the comparison.
  const code = (bbox: Bbox | null, time?: string) => `${downloadCode?.('x', { bbox, size: 100, time })}
    places <- crds(x)
    list(names(x), dim(x), all(values(x) == round(places[, 1] * 1000 + places[, 2] + 0.0001, 4)))`
  const { whole, clamped, outside, late } = await runReaders({
    whole: code(null),
    clamped: code([-20, 50, 10, 80], '2020-06-01T00:00:00Z'),
    outside: code([-80, 30, -70, 40]),
    late: code(null, '2031-01-01'),
  })
  // Stride 3 would still give 120 columns for the 360 longitudes; stride 4 gives 90, the first to
  // fit within a size of 100.
  expect(whole).toEqual({
    value: ['temp', [31, 90, 1], true],
    said: [
      "[ERDDAP] dimension 'depth' takes its first index",
      '[ERDDAP] griddap export sst/temp (stride 4, time last)...',
      '[ERDDAP] Imported 90 x 31 px (temp) from sst',
    ],
  })
  // The box is cut to longitudes 0 to 10 and latitudes 50 to 60, which makes 11 by 11 cells at
  // stride 1.
  expect(clamped.value).toEqual(['temp', [11, 11, 1], true])
  // Longitudes -80 to -70 are not wrapped to 280 to 290, although the grid covers those.
  expect(outside.error).toMatch(/^The requested bbox does not intersect this grid's extent/)
  expect(late.error).toMatch(/^griddap export failed: Start="2031-01-01" is outside of the axis \(this export needs/)
})
