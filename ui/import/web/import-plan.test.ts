/*
 * Checks which plans may load, which count as large, and how a chosen amount is split into pages.
 * The plans run against the real OData provider, so the expected code is what that provider
 * writes.
 */
import { expect, test } from 'vitest'
import { odataProvider } from '../providers/odata'
import type { ResourceMetadata } from './contract'
import { amountCode, BLANK_FORM, canLoad, type ImportPlan, importCode, isLarge } from './import-plan'
import { DEFAULT_QUERY } from './query'

/**
 * Starts as a queryable plan with no fields and no total. `changes` is spread last and so wins
 * over everything before it.
 */
const planOf = (metadata: Partial<ResourceMetadata>, changes: Partial<ImportPlan> = {}): ImportPlan => ({
  ...BLANK_FORM,
  provider: odataProvider,
  ctx: { baseUrl: 'https://example.org', apiKeys: {} },
  sel: { entitySet: 'Orders' },
  metadata: { fields: [], spatial: false, queryable: true, ...metadata },
  mapView: null,
  ...changes,
})

test.each<[string, ImportPlan, string]>([
  ['a blank name', planOf({}, { varName: ' ' }), 'mydata <- '],
  ['no code', planOf({ queryable: false }), '# This resource is not importable.'],
  ['only comments', planOf({ queryable: false, downloadCode: () => '# a\n\n# b' }), '# a'],
])('nothing loads with %s', (_name, plan, shown) => {
  // The code is still shown in these cases; a blank name even yields code under the default name,
  // and `canLoad` alone refuses it.
  const code = importCode(plan)
  expect(code.shown).toContain(shown)
  expect(canLoad(plan, code)).toBe(false)
})

test('only more than a page of expected rows is large', () => {
  const rasterMode = { mode: 'raster', assetKey: 'red' } as const
  const plans = [
    planOf({}),
    planOf({ total: 1001 }),
    planOf({ total: 1000 }),
    planOf({}, { query: { ...DEFAULT_QUERY, limit: 500 } }),
    planOf({ rasterAssets: [{ key: 'red' }] }, rasterMode),
  ]
  // A missing total counts as endless, so the first plan is large by its default limit. Exactly
  // 1000 rows are not, and the raster plan is exempt.
  expect(plans.map(isLarge)).toEqual([true, true, false, false, false])
})

test.each([
  [10, 10],
  [9000, 250],
])('an amount of %d rows comes in pages of %d', (rows, page) => {
  // The page is the smaller of the amount and the working size: 10 stays 10, and 9000 is fetched
  // in pages of 250.
  const probe = { requestedPageSize: 1000, workingPageSize: 250, reduced: true, prompt: true }
  expect(amountCode(planOf({}), probe, rows).run).toContain(`max_records = ${rows}L,\n  page_size   = ${page}L`)
})
