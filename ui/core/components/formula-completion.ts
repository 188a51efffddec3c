import { rName } from '../r/code'

const MAX_SUGGESTIONS = 8

/** The start of a name that ends at the caret; a leading run of digits is a number and no part of it. */
function fragmentAt(text: string, caret: number): string {
  return /[A-Za-z_.][\w.]*$/.exec(text.slice(0, caret))?.[0] ?? ''
}

export function suggestionsAt(text: string, caret: number, words: readonly string[]): string[] {
  const fragment = fragmentAt(text, caret).toLowerCase()
  if (!fragment) return []
  return words.filter((word) => word.toLowerCase().startsWith(fragment)).slice(0, MAX_SUGGESTIONS)
}

export function complete(text: string, caret: number, word: string): { text: string; caret: number } {
  const head = text.slice(0, caret - fragmentAt(text, caret).length) + rName(word)
  return { text: head + text.slice(caret), caret: head.length }
}
