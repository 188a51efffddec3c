/*
 * Holds the filter rules of each route against the messages they give. Each row names a dataset,
 * its filters and a part of the expected message, or null where the query is fine. Validation asks
 * no server, so an empty base URL will do.
 */
import { expect, test } from 'vitest'
import { filter, queryOf } from '../../../tests/support/queries'
import type { ConnectorFilter } from '../web/query'
import { macrostratProvider } from './macrostrat'

const UNITS = 'geologic_units/map'
/**
 * The coordinates are zero on purpose: as the text '0' they are truthy and count as given.
 */
const [lat, lng, latRange] = [filter('lat', 'eq', '0'), filter('lng', 'eq', '0'), filter('lat', 'between', '1', '2')]

// A blank value makes a filter incomplete, so the second row counts as unfiltered. In the last row
// the id satisfies the map units' own rule, and the general rule on ranges still refuses.
test.each<[string, ConnectorFilter[], string | null]>([
  ['columns', [], null],
  ['fossils', [filter('lith', 'is', ' ')], 'unfiltered Fossil collections (PBDB) is the entire database'],
  ['fossils', [filter('age', 'between', '1', '2')], null],
  [
    'fossils',
    [filter('age', 'eq', '1'), filter('lith', 'is', 'shale')],
    'Beside a filter on Age (Ma), this service ignores',
  ],
  ['fossils', [filter('col_id', 'is', '4'), filter('unit_id', 'is', '7')], 'ignores the one on'],
  ['fossils', [filter('interval_name', 'is', 'Permian'), filter('lith', 'is', 'shale')], null],
  [UNITS, [filter('scale', 'is', 'small')], 'Select map units by a point'],
  [UNITS, [lat], 'A point query needs both'],
  [UNITS, [latRange, lng], "Use '=' for lat and lng"],
  [UNITS, [lat, lng], null],
  [UNITS, [filter('unit_id', 'is', '7')], null],
  [UNITS, [filter('unit_id', 'is', '7'), latRange], 'a range only for age'],
])('query %# of %s', (dataset, filters, issue) => {
  const found = macrostratProvider.validateQuery?.({ dataset }, queryOf(...filters), { baseUrl: '', apiKeys: {} })
  expect(found).toEqual(issue ? expect.stringContaining(issue) : undefined)
})
