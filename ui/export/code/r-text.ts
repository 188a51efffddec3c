/** How values and calls are written in a map's script. */
import { clamp } from '@/core/clamp'
import type { Bbox } from '@/core/r/protocol'

/** Plain decimal notation without trailing zeros. */
export function rNum(value: number, places = 3): string {
  // From here on `toFixed` would write an exponent.
  if (Math.abs(value) >= 1e21) return BigInt(value).toString()
  const text = value.toFixed(places).replace(/\.0*$|(\.\d*[1-9])0+$/, '$1')
  return text === '-0' ? '0' : text
}

/** Writes the ends of a range with enough places to keep them apart, however short it is. */
export function rEnds(span: number): (value: number) => string {
  const places = span > 0 ? clamp(3 - Math.floor(Math.log10(span)), 3, 100) : 3
  return (value) => rNum(value, places)
}

export const boxEdges = (box: Bbox) => box.map(rEnds(Math.min(box[2] - box[0], box[3] - box[1])))

export const WGS84 = 'sf::st_crs(4326)'

export function boxLiteral(box: Bbox): string {
  const [west, south, east, north] = boxEdges(box)
  return `sf::st_bbox(c(xmin = ${west}, ymin = ${south}, xmax = ${east}, ymax = ${north}), crs = ${WGS84})`
}

/** What isn't written: the result of `condition && code`. */
export type Omitted = false | null | undefined | ''

export const written = <Item>(items: readonly (Item | Omitted)[]) =>
  items.filter((item): item is Item => item !== false && item !== null && item !== undefined && item !== '')

export const indent = (code: string) => code.replace(/(^|\n)(?=[^\n])/g, '$1  ')

/** Arguments by name, their equals signs in one column. An omitted one still counts for its width. */
export function named(args: Record<string, string | Omitted>): string[] {
  const width = Math.max(...Object.keys(args).map((name) => name.length))
  return written(Object.entries(args).map(([name, value]) => value && `${name.padEnd(width)} = ${value}`))
}

/** A call with one argument on each line. */
export const call = (name: string, args: readonly (string | Omitted)[]) =>
  `${name}(\n${indent(written(args).join(',\n'))}\n)`

/** An empty line between the components of a chain. */
export const GAP = Symbol('gap')

/** A component, a comment or a gap. */
export type Link = string | typeof GAP

export const spaced = (components: readonly (string | Omitted)[]) =>
  written(components).flatMap((component): Link[] => [component, GAP])

/** Components joined by `+`, indented under the line that opens the chain. */
export function chain(links: readonly (Link | Omitted)[]): string {
  const present = written(links)
  const isComponent = (link: Link) => link !== GAP && !link.startsWith('#')
  const last = present.findLastIndex(isComponent)
  const lines = present.map((link, i) => (link === GAP ? '' : isComponent(link) && i < last ? `${link} +` : link))
  return indent(lines.join('\n')).trimEnd()
}

/** Paragraphs of code with an empty line between them. */
export const script = (paragraphs: readonly (string | Omitted)[]) => written(paragraphs).join('\n\n')

export const libraries = (names: readonly (string | Omitted)[]) =>
  [...new Set(written(names))].map((name) => `library(${name})`).join('\n')
