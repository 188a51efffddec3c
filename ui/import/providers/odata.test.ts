/*
 * Checks what listLevel makes of the addresses in a service document: a whole one is cut to the
 * part after the base URL, a relative one stays, and a missing one gives way to the name.
 */
import { expect, test } from 'vitest'
import { fetchDirectly } from '../../../tests/support/readers'
import { serve } from '../../../tests/support/web-server'
import { odataProvider } from './odata'

test('an entity set is found by its address, whole or not, or else by its name', async () => {
  fetchDirectly()
  const baseUrl = await serve((_, response) => {
    const value = [{ name: 'A', url: `${baseUrl}/sets/A` }, { name: 'B', url: 'sets/B' }, { name: 'C' }]
    response.end(JSON.stringify({ value }))
  })
  const listed = await odataProvider.listLevel('entitySet', {}, { baseUrl, apiKeys: {} })
  expect(listed.map(({ value }) => value)).toEqual(['sets/A', 'sets/B', 'C'])
})
