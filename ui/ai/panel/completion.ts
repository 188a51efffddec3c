/** Completion of an object's name after "[". */

const MAX_SUGGESTIONS = 8

export function suggestNames(input: string, names: readonly string[]): string[] {
  const partial = /\[([^[\]]*)$/.exec(input)?.[1]
  if (partial === undefined) return []
  const start = partial.toLowerCase()
  return names.filter((name) => name !== partial && name.toLowerCase().startsWith(start)).slice(0, MAX_SUGGESTIONS)
}

export const withName = (input: string, name: string) => `${input.slice(0, input.lastIndexOf('[') + 1)}${name}]`
