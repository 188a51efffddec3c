/*
 * Checks that providers with one parameter for each field, or one span of time, refuse filters
 * that they would lose. A CKAN portal with SQL is the counterexample: its where clause can hold
 * two filters on one field.
 */
import { beforeAll, expect, test } from 'vitest'
import { serveCkan } from '../../../tests/support/data-portals'
import { filter, queryOf } from '../../../tests/support/queries'
import { fetchDirectly } from '../../../tests/support/readers'
import { API_PROVIDERS } from '.'
import { ckanProvider } from './ckan'
import { sqlAvailable } from './ckan-api'

/**
 * The repeat stands last and apart from its twin, so leaving out the last filter makes the query
 * valid.
 */
const TWICE = [filter('lith', 'is', 'shale'), filter('age', 'eq', '1'), filter('lith', 'is', 'chalk')]
/**
 * "After" starts the span on 2020-02-02 and "on" ends it on 2020-01-01, so no day is left.
 */
const NEVER = [filter('a', 'after', '2020-02-01'), filter('a', 'on', '2020-01-01')]

beforeAll(fetchDirectly)

test.each([
  ['ckan', TWICE, 'only one filter on lith'],
  ['macrostrat', TWICE, 'only one filter on lith'],
  ['ogcapi', TWICE, 'only one filter on lith'],
  ['stac', TWICE, 'only one filter on lith'],
  ['ogcapi', NEVER, 'No day matches'],
  ['stac', NEVER, 'No day matches'],
  ['sdmx', NEVER, 'No day matches'],
])('%s refuses filters of which it would drop one: %#', (id, filters, issue) => {
  const provider = API_PROVIDERS.find((one) => one.id === id)
  const issueOf = (count: number) =>
    provider?.validateQuery?.({ dataset: 'columns' }, queryOf(...filters.slice(0, count)), { baseUrl: '', apiKeys: {} })
  expect(issueOf(filters.length)).toContain(issue)
  // One filter fewer has to pass, which shows that the last one caused the refusal.
  expect(issueOf(filters.length - 1)).toBeUndefined()
})

test('a CKAN portal with SQL gets both filters on one field', async () => {
  const [ctx, sel] = [{ baseUrl: (await serveCkan()).url, apiKeys: {} }, { resource: 'r"1' }]
  // Validation and code building are synchronous and can't ask the portal, so its answer has to be
  // known before them.
  await sqlAvailable(ctx.baseUrl, sel.resource)
  expect(ckanProvider.validateQuery?.(sel, queryOf(...TWICE), ctx)).toBeUndefined()
  expect(ckanProvider.buildCode(sel, queryOf(...TWICE), 'x', ctx)).toContain(
    `'shale' AND "age" = 1 AND "lith" = 'chalk'`,
  )
})
