/** A text by its lines, counted from 1. The editor's text models are of this shape. */
export type Lines = { getLineCount(): number; getLineContent(line: number): string }

const needsContinuation = (code: string) => /([-+*/^~,<>!]|[<>!]=|&&|\|\||%[^%\s]*%)$/.test(code)

type Nesting = { depth: number; quote: string | null }

/** Follows one line's brackets and quotes; `code` is the line without its comment. */
function readLine(line: string, { depth, quote }: Nesting): Nesting & { code: string } {
  for (let i = 0; i < line.length; i++) {
    const char = line.charAt(i)
    if (quote) {
      if (char === '\\') i++
      else if (char === quote) quote = null
    } else if (char === '#') return { depth, quote, code: line.slice(0, i) }
    else if ('"\'`'.includes(char)) quote = char
    else if ('([{'.includes(char)) depth++
    else if (')]}'.includes(char)) depth--
  }
  return { depth, quote, code: line }
}

/** The last line of the statement that starts at line `start`. */
export function findChunkEnd(lines: Lines, start: number): number {
  const last = lines.getLineCount()
  let nesting: Nesting = { depth: 0, quote: null }
  let continues = false
  for (let line = start; line < last; line++) {
    const read = readLine(lines.getLineContent(line), nesting)
    nesting = read
    const code = read.code.trimEnd()
    // A blank or comment line inside a pipe leaves the pipe open.
    if (code) continues = needsContinuation(code)
    if (!nesting.quote && nesting.depth <= 0 && !continues) return line
  }
  return last
}

/** The first line from `start` on that isn't blank, or the last line. */
export function firstFilledLine(lines: Lines, start: number): number {
  let line = start
  while (line < lines.getLineCount() && lines.getLineContent(line).trim() === '') line++
  return line
}
