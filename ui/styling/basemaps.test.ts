/*
 * Checks the basemap catalogue and the address helpers without loading anything: the assertions
 * look only at returned strings and style objects.
 */
import { validateStyleMin } from '@maplibre/maplibre-gl-style-spec'
import { expect, test } from 'vitest'
import { resolveMapboxUrl, withoutQueries } from './basemap-providers'
import { activeBasemapId, BASEMAPS_BY_ID, resolveBasemapStyle, THEME_DEFAULT_BASEMAPS } from './basemaps'

test('forty basemaps with ids of their own, valid styles, and a default for every theme', () => {
  expect(BASEMAPS_BY_ID.size).toBe(40)
  // With no keys, the keyed basemaps all resolve to the fallback address, so the validation below
  // covers just the styles that are built as objects.
  const styles = [...BASEMAPS_BY_ID.keys()].map((id) => resolveBasemapStyle(id, {}))
  expect(styles.flatMap((style) => (typeof style === 'string' ? [] : validateStyleMin(style)))).toEqual([])
  expect(Object.values(THEME_DEFAULT_BASEMAPS).filter((id) => !BASEMAPS_BY_ID.has(id ?? ''))).toEqual([])
})

// An unknown override does not fall back to the theme's default: in "heaven" it gives Dark Matter,
// not Positron. The empty mapbox key counts as missing.
test.each([
  [null, 'heaven', '/gl/positron-gl-style/style.json'],
  [null, 'no such theme', '/gl/dark-matter-gl-style/style.json'],
  ['no such map', 'heaven', '/gl/dark-matter-gl-style/style.json'],
  ['mapbox-dark', 'heaven', '/gl/dark-matter-gl-style/style.json'],
  ['maptiler-topo', 'dark', '/maps/topo-v2/style.json?key=K'],
])('the choice %s in the theme %s loads %s', (override, theme, path) => {
  const style = resolveBasemapStyle(activeBasemapId(override, theme), { maptiler: 'K', mapbox: '' })
  expect(String(style).replace(/^https:\/\/[^/]+/, '')).toBe(path)
})

// The first address already gains a query from its rule, so the token is joined with "&"; the
// others get "?".
test.each([
  [
    'mapbox://mapbox.streets-v8,mapbox.terrain-v2',
    '/v4/mapbox.streets-v8,mapbox.terrain-v2.json?secure&access_token=K',
  ],
  ['mapbox://sprites/mapbox/dark-v11@2x.png', '/styles/v1/mapbox/dark-v11/sprite@2x.png?access_token=K'],
  ['mapbox://sprites/mapbox/dark-v11.json', '/styles/v1/mapbox/dark-v11/sprite.json?access_token=K'],
  ['mapbox://fonts/mapbox/Open Sans Bold/0-255.pbf', '/fonts/v1/mapbox/Open Sans Bold/0-255.pbf?access_token=K'],
])('%s goes to the provider', (url, path) => expect(resolveMapboxUrl(url, 'K')).toBe(`https://api.mapbox.com${path}`))

// The sample key contains a space, so cutting only up to the next blank would leave part of it in
// the text.
test('the key goes to no other address and into no log', () => {
  expect(resolveMapboxUrl('https://example.org/1.png?v=2', 'K')).toBe('https://example.org/1.png?v=2')
  expect(withoutQueries('Refused (401): https://example.org/Open Sans/0.pbf?key=a b')).toBe(
    'Refused (401): https://example.org/Open Sans/0.pbf',
  )
})
