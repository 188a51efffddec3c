/** Replaces the characters from `from` up to `to` by `text`. */
export type TextEdit = { from: number; to: number; text: string }

const splitsPair = (text: string, at: number) => (text.codePointAt(at - 1) ?? 0) > 0xffff

/** The one smallest edit that turns `before` into `after`. It never cuts a surrogate pair in two. */
export function minimalEdit(before: string, after: string): TextEdit {
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head++
  if (splitsPair(before, head)) head--
  let tail = 0
  while (tail < shorter - head && before[before.length - 1 - tail] === after[after.length - 1 - tail]) tail++
  if (splitsPair(before, before.length - tail)) tail--
  return { from: head, to: before.length - tail, text: after.slice(head, after.length - tail) }
}
