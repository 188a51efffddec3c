/** The standard's own filter language, for the servers that ignore CQL. */
import { numberText } from './literals'
import type { Comparison, Dialect } from './where'

/**
 * The Record type makes the compiler demand an element name for each comparison.
 */
const COMPARISONS: Record<Comparison, string> = {
  '=': 'PropertyIsEqualTo',
  '<': 'PropertyIsLessThan',
  '<=': 'PropertyIsLessThanOrEqualTo',
  '>': 'PropertyIsGreaterThan',
  '>=': 'PropertyIsGreaterThanOrEqualTo',
}

/**
 * A bare carriage return would reach the server as a line feed, because XML parsers normalise line
 * ends.
 */
const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '\r': '&#13;' }

/**
 * One pass over the text keeps inserted entities from being escaped again: "a<b&c" becomes
 * "a&lt;b&amp;c".
 */
const escapeXml = (text: string) => text.replace(/[&<>\r]/g, (char) => ENTITIES[char] ?? char)

const element = (name: string, content: string, attributes = '') => `<${name}${attributes}>${content}</${name}>`

const literal = (text: string) => element('Literal', escapeXml(text))

/**
 * Field and value arrive as finished elements, so putting them side by side is enough.
 */
const compare: Dialect['compare'] = (field, comparison, value) => element(COMPARISONS[comparison], field + value)

const contains: Dialect['contains'] = (field, text) => {
  // MapServer fails on a pattern with an apostrophe, unless it may ignore case.
  const attributes = ` wildCard="%" singleChar="_" escapeChar="!"${text.includes("'") ? ' matchCase="false"' : ''}`
  // The escape character itself is doubled, so "50!" is sent as "%50!!%".
  return element('PropertyIsLike', field + literal(`%${text.replaceAll('!', '!!')}%`), attributes)
}

/** `And` and `Or` want at least two operands. */
const join = (name: string, operands: string[]) =>
  operands.length > 1 ? element(name, operands.join('')) : operands.join('')

export function filterEncoding(version: string): Dialect {
  // Version 2 renamed both: "2.0.0" takes ValueReference, while "1.1.0" takes PropertyName in the
  // older namespace.
  const [namespace, property] = version.startsWith('2.')
    ? ['http://www.opengis.net/fes/2.0', 'ValueReference']
    : ['http://www.opengis.net/ogc', 'PropertyName']
  return {
    name: (field) => element(property, escapeXml(field)),
    // A numeric field whose value gives no number text falls back to the value as typed.
    literal: (value, kind) => literal((kind === 'numeric' && numberText(value)) || value),
    compare,
    anyOf: (field, values) =>
      join(
        'Or',
        values.map((value) => compare(field, '=', value)),
      ),
    between: (field, low, high) =>
      element('PropertyIsBetween', field + element('LowerBoundary', low) + element('UpperBoundary', high)),
    contains,
    // As the default namespace on the outer element, it also covers everything nested inside.
    all: (conditions) => element('Filter', join('And', conditions), ` xmlns="${namespace}"`),
  }
}
