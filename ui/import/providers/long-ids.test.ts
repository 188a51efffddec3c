/*
 * Runs the R readers against a local server to show that ids beyond a double's precision stay
 * exact. One handler plays an OData service, a WFS and a plain GeoJSON file, told apart by the
 * path.
 */
import { expect, test } from 'vitest'
import { runReaders } from '../../../tests/support/readers'
import { serve } from '../../../tests/support/web-server'

/**
 * The first two differ by 1 and would be the same double. The third is short enough for a number,
 * yet must become a text like its neighbours.
 */
const IDS = ['1234567890123456789', '1234567890123456788', '100000', '12345678901234567890']

/** A note that looks like a member, and a fraction with more digits than R keeps, change nothing. */
const row = (id = '') => String.raw`{"id":${id},"n":1.2345678901234567890,"note":"\"n\": ${id}"}`

test('ids that R would round to one number arrive as texts, the same on every page', async () => {
  const url = await serve(({ url = '' }, response) => {
    const from = Number(/skip=(\d+)/i.exec(url)?.[1] ?? 0)
    // One row a page: the page with 100000 alone holds no long id, and still has to match the
    // others.
    if (url.startsWith('/odata')) return response.end(`{"value":[${IDS.slice(from, from + 1).map(row)}]}`)
    const features = IDS.map((id) => `{"type":"Feature","properties":${row(id)},"geometry":null}`)
    response.end(`{"type":"FeatureCollection","features":[${features}]}`)
  })
  const shown = (call: string) => `x <- ${call}; list(x$id, x$n, x$note[1])`
  const outcomes = await runReaders({
    odata: shown(`tervik_read_odata("${url}/odata", page_size = 1)`),
    wfs: shown(`tervik_read_wfs("${url}/wfs")`),
    file: shown(`tervik_read_features("${url}/a.geojson")`),
  })
  for (const { value } of Object.values(outcomes)) {
    expect(value).toEqual([IDS, IDS.map(() => expect.closeTo(1.23456789)), `"n": ${IDS[0]}`])
  }
})

test('a long text full of quotation marks holds nothing up', async () => {
  const text = String.raw`paste0('{"t":"', strrep('a\\"', 2e5), '","id":12345678901234567}')`
  // The greedy `.*,` removes all up to the last comma, which leaves just the id.
  const { ending } = await runReaders({ ending: `sub('.*,', '', .json_quote_long(${text}))` })
  expect(ending.value).toBe('"id":"12345678901234567"}')
})
