/** Reading XML whatever its namespaces: servers and versions differ in them, never in the local names. */

type Root = Document | Element

/** What is no XML simply holds none of the wanted elements. */
export const parseXmlLeniently = (text: string): Document => new DOMParser().parseFromString(text, 'text/xml')

export function parseXml(text: string, what: string): Document {
  const document = parseXmlLeniently(text)
  if (elems(document, 'parsererror').length > 0) throw new Error(`Could not parse ${what} response as XML.`)
  return document
}

/** Every descendant of that name, in document order. */
export const elems = (root: Root, name: string): Element[] => [...root.getElementsByTagNameNS('*', name)]

export const childElems = (parent: Element, name: string): Element[] =>
  [...parent.children].filter((child) => child.localName === name)

const trimmedText = (element?: Element) => element?.textContent?.trim() || undefined

export const childText = (parent: Element, name: string): string | undefined => trimmedText(childElems(parent, name)[0])

export const descText = (root: Root, name: string): string | undefined => trimmedText(elems(root, name)[0])

/** The first two numbers of "5.7 49.4". */
export function parseCorner(text = ''): [number, number] | undefined {
  const numbers = text.trim().split(/\s+/).map(Number)
  const [first, second] = numbers
  return first !== undefined && second !== undefined && numbers.every(Number.isFinite) ? [first, second] : undefined
}
