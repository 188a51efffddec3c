/*
 * Checks the expressions and defaults of the styling modules by their results. The colour and
 * template tests build an expression, put it through the style-spec parser and evaluate it against
 * one point whose property v holds the test value, so what is compared is the drawn colour or
 * label and not the shape of the expression. The remaining tests call plain functions and compare
 * what they return.
 */
import { Color, createExpression } from '@maplibre/maplibre-gl-style-spec'
import { expect, test } from 'vitest'
import type { ColumnType } from '@/layers/styles'
import { pointFeatures } from '@/map/test-layers'
import { CATEGORICAL_PALETTES, SEQUENTIAL_SCALES } from './colors'
import { parseFieldTemplate, resolveFont } from './labels'
import { shortNumber } from './short-number'
import { buildColorExpression, getColumnInfo, getEffectiveSym } from './symbology'

const FIXED = '#123456'
const { viridis } = SEQUENTIAL_SCALES
const { set1 } = CATEGORICAL_PALETTES

const featuresOf = (values: unknown[]) =>
  pointFeatures(
    values.map(() => 0),
    (row) => ({ v: values[row] }),
  ).features

/** As the renderer evaluates it; an expression that it would refuse or warn about fails. */
function evaluate(expression: unknown, v: unknown, type?: 'color'): unknown {
  // The optional type makes the parser check that the expression yields a colour and lets it
  // depend on feature data. Without it, as for labels, the output type is left open.
  const parsed = createExpression(
    expression,
    'test',
    type && { type, 'property-type': 'data-driven', transition: false, overridable: false },
  )
  if (parsed.result === 'error') throw new Error(parsed.value[0]?.message)
  // The variant without error handling lets a runtime error reach the test. The ordinary evaluate
  // would swallow it, warn and return a default.
  return parsed.value.evaluateWithoutErrorHandling({ zoom: 0 }, { type: 'Point', properties: { v } })
}

// The first row spans 10 to 50 over five colours, so the stops lie at 10, 20, 30, 40 and 50, and
// 20 hits the second colour exactly. In the row of ten letters the palette has eight colours, so
// "i" and "j" start again at the first two.
test.each<[string, ColumnType, string, unknown[], (string | undefined)[]]>([
  ['a ramp', 'numeric', 'tableau10', [10, 20, 50, null, 'x'], [viridis[0], viridis[1], viridis[4], FIXED, FIXED]],
  ['one value', 'numeric', 'viridis', [7, 7], [viridis[2], viridis[2]]],
  ['values a rounding error apart', 'numeric', 'viridis', [1, 1 + Number.EPSILON], [viridis[0], viridis[4]]],
  ['no numbers', 'numeric', 'viridis', [null, 'x'], [FIXED, FIXED]],
  [
    'the empty text and NA',
    'categorical',
    'set1',
    ['a', '', null, 'a', true, 2],
    [set1[0], set1[1], FIXED, set1[0], set1[2], set1[3]],
  ],
  ['more names than colours', 'categorical', 'set1', [...'abcdefghij'], [...set1, set1[0], set1[1]]],
  ['no names', 'categorical', 'set1', [null], [FIXED]],
])('colours of %s', (_, type, scale, values, colors) => {
  const color = buildColorExpression({ column: 'v', type, scale }, featuresOf(values), FIXED)
  const drawn = values.map((v) => evaluate(color, v, 'color'))
  // Both sides pass through Color, because the evaluated result is a Color object and the
  // expectation a hex string.
  expect(drawn.map(String)).toEqual(colors.map((hex) => String(Color.parse(hex))))
})

// Null and a missing property both read as empty text. Braces that are empty or unclosed stay as
// typed, and a template of blanks alone gives an empty label.
test.each([
  ['{v}', 'Wake', 'Wake'],
  ['Pop: {v} people', 12, 'Pop: 12 people'],
  [' {v}{missing}', null, ' '],
  ['{} and {open', 1, '{} and {open'],
  ['v', 1, 'v'],
  ['  ', 1, ''],
])('the template "%s"', (template, v, label) => {
  expect(String(evaluate(parseFieldTemplate(template), v))).toBe(label)
})

test('defaults depend on the family, and a stored 0 stays', () => {
  const sym = (geometryType: string, symbology = {}) =>
    getEffectiveSym({ geometryType, symbology, color: FIXED, opacity: 0.7 })
  // A mixed line and polygon layer takes the polygon defaults, so its fill opacity is 0.3 and not
  // the layer's 0.7.
  expect(sym('LINESTRING,POLYGON')).toMatchObject({ fillOpacity: 0.3, borderColor: FIXED, borderWidth: 1.5 })
  expect(sym('GEOMETRY')).toMatchObject({ fillOpacity: 0.7, borderColor: '#ffffff', borderWidth: 1 })
  expect(sym('POLYGON', { borderWidth: 0, fillOpacity: 0, fillColor: null })).toMatchObject({
    borderWidth: 0,
    fillOpacity: 0,
    fillColor: FIXED,
  })
})

test('a column is summed up by its first value', () => {
  expect(getColumnInfo(featuresOf([null, 1, 'x', 3]), 'v')).toEqual({ type: 'numeric', min: 1, max: 3 })
  const names = Array.from({ length: 30 }, (_, i) => `n${i}`)
  expect(getColumnInfo(featuresOf(names), 'v')).toEqual({
    type: 'categorical',
    categories: names.slice(0, 20),
    count: names.length,
  })
})

test('font stacks and short numbers', () => {
  expect(resolveFont('Open Sans', true, true)).toEqual(['Klokantech Noto Sans Bold Italic', 'Arial Unicode MS Bold'])
  expect(resolveFont('Noto Sans', true, false)).toEqual(['Klokantech Noto Sans Bold', 'Arial Unicode MS Regular'])
  expect([12, 1.23456, 3.1, 2.999, 0, -0.001234].map(shortNumber)).toEqual(['12', '1.23', '3.1', '3', '0', '-0.0012'])
})
