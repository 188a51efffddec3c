/** A text with one flag per character left of the cursor: set inside strings, backticked names and comments. */
export type MaskedText = { text: string; mask: Uint8Array }

export type ScanResult = MaskedText & {
  inString: boolean
  inComment: boolean
  /** Position of the opening quote of the string at the cursor, else -1. */
  stringStart: number
}

export function scan(text: string, offset: number): ScanResult {
  const mask = new Uint8Array(offset)
  let stringStart = -1
  let inComment = false
  for (let i = 0; i < offset; i++) {
    const char = text[i]
    if (inComment) {
      mask[i] = 1
      inComment = char !== '\n'
    } else if (stringStart >= 0) {
      mask[i] = 1
      if (char === '\\') mask[++i] = 1
      else if (char === text[stringStart]) stringStart = -1
    } else if (char === '#') {
      mask[i] = 1
      inComment = true
    } else if (char === '"' || char === "'" || char === '`') {
      mask[i] = 1
      stringStart = i
    }
  }
  return { text, mask, inString: stringStart >= 0, inComment, stringStart }
}

export const IDENTIFIER_CHAR = /[A-Za-z0-9._]/

/** Steps left from `end` over the characters that match. */
export function skipLeft(text: string, end: number, chars: RegExp): number {
  let start = end
  while (start > 0 && chars.test(text.charAt(start - 1))) start--
  return start
}

/** The identifier that ends at `end` or, on the same line, some blanks before it. The name may be empty. */
export function readIdentLeft(text: string, end: number): { name: string; start: number } {
  const last = skipLeft(text, end, /[ \t]/)
  const start = skipLeft(text, last, IDENTIFIER_CHAR)
  return { name: text.slice(start, last), start }
}

const depthChange = (char: string | undefined) =>
  char === '(' || char === '[' || char === '{' ? 1 : char === ')' || char === ']' || char === '}' ? -1 : 0

/** The "(" of the call directly around `pos`; null at the top level and inside "[" or "{". */
export function enclosingOpenParen({ text, mask }: MaskedText, pos: number): number | null {
  let depth = 0
  for (let i = pos - 1; i >= 0; i--) {
    if (!mask[i]) depth += depthChange(text[i])
    if (depth > 0) return text[i] === '(' ? i : null
  }
  return null
}

export function matchOpen({ text, mask }: MaskedText, close: number): number | null {
  let depth = 0
  for (let i = close; i >= 0; i--) {
    if (mask[i]) continue
    if (text[i] === ')') depth++
    else if (text[i] === '(' && --depth === 0) return i
  }
  return null
}

/** Which argument of the call opened at `open` holds the cursor (from 0), and whether it has a name yet. */
export function currentArgument({ text, mask }: MaskedText, open: number, cursor: number) {
  let depth = 0
  let position = 0
  let isNamed = false
  for (let i = open + 1; i < cursor; i++) {
    if (mask[i]) continue
    depth += depthChange(text[i])
    if (depth !== 0) continue
    if (text[i] === ',') {
      position++
      isNamed = false
    } else if (text[i] === '=' && !'=!<>'.includes(text.charAt(i - 1)) && text[i + 1] !== '=') isNamed = true
  }
  return { position, isNamed }
}

const NAME_CHAR = /[\p{L}\w.]/u

/** Whether the word stands in the text by itself. */
export function hasWord(text: string, word: string): boolean {
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    if (!NAME_CHAR.test(text.charAt(at - 1)) && !NAME_CHAR.test(text.charAt(at + word.length))) return true
  }
  return false
}
