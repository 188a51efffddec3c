import { expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { LIBRARIES, runReaders } from '../../../tests/support/readers'

const gml = (declaration: string, name: string) => `${declaration}
  <f:FeatureCollection xmlns:f="http://ogr.maptools.org/" xmlns:gml="http://www.opengis.net/gml"><gml:featureMember>
  <f:a><f:b>${name}</f:b></f:a></gml:featureMember></f:FeatureCollection>`

const claimed = (encoding: string) => `<?xml version="1.0" encoding="${encoding}"?>`

test.each(LIBRARIES)('a GML keeps its letters, in %s packages', { timeout: 120_000 }, async (_, env) => {
  const cases: [declaration: string, encoding: string, name: string][] = [
    ['<?xml version="1.0"?>', 'UTF-8', 'Бор'],
    [claimed('utf-8'), 'UTF-8', 'Бор'],
    [claimed('ISO-8859-1'), 'latin1', 'Forêt'],
    [claimed('windows-1252'), 'CP1252', 'Forêt 5 €'],
    [claimed('windows-1251'), 'CP1251', 'Бор'],
    ["<?xml version='1.0' encoding='KOI8-R' ?>", 'KOI8-R', 'Бор'],
    [claimed('Shift_JIS'), 'SHIFT_JIS', '森'],
    // What a program says that wrote its text into a string first.
    [claimed('utf-16'), 'UTF-8', 'Бор'],
    [`\ufeff${claimed('windows-1251')}`, 'UTF-8', 'Бор'],
  ]
  const codes = cases.map(([declaration, encoding, name], i) => {
    const bytes = `iconv(${rStr(gml(declaration, name))}, "UTF-8", "${encoding}", toRaw = TRUE)[[1]]`
    return [i, `tervik_read_features(httr2::response(body = ${bytes}))$b`]
  })
  const read = Object.values(await runReaders(Object.fromEntries(codes), env()))
  expect(read.map(({ value, error }) => error ?? value)).toEqual(cases.map(([, , name]) => name))
})
