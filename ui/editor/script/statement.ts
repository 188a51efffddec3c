/** A text by its lines, counted from 1. The editor's text models are of this shape. */
export type Lines = { getLineCount(): number; getLineContent(line: number): string }

const needsContinuation = (code: string) => /([-+*/^~,<>!]|[<>!]=|&&|\|\||%[^%\s]*%)$/.test(code)

const HEAD_KEYWORD = /((?<![\p{L}\w.])(if|for|while|function)|\\)$/u
const opensHead = (before: string) => HEAD_KEYWORD.test(before.trimEnd().slice(-'.function'.length))
const wantsBody = (code: string) => opensHead(code) || /(?<![\p{L}\w.])(else|repeat)$/u.test(code)

/** What closes the string that opens at `start`. For a raw one, such as r"-(C:\)-", that is more than its quote. */
function closingOf(line: string, start: number): string {
  const quote = line.charAt(start)
  const raw = /[rR]["'](-*)([([{])/y
  raw.lastIndex = start - 1
  const [, dashes = '', bracket = ''] = (start > 0 && raw.exec(line)) || []
  return bracket ? ')]}'.charAt('([{'.indexOf(bracket)) + dashes + quote : quote
}

/**
 * `brackets` has an entry for each open one: whether it began the head of an `if`, a loop or a function. `code` is the
 * last line that had any, without its comment.
 */
type Nesting = { depth: number; brackets: boolean[]; quote: string | null; code: string; continues: boolean }

/** Follows one line's brackets and quotes. A blank or comment line inside a pipe leaves the pipe open. */
function readLine(line: string, nesting: Nesting): Nesting {
  const brackets = [...nesting.brackets]
  let { depth, quote } = nesting
  let headEnd = -1
  let i = 0
  for (; i < line.length; i++) {
    const char = line.charAt(i)
    if (quote) {
      if (char === '\\' && quote.length === 1) i++
      else if (line.startsWith(quote, i)) {
        i += quote.length - 1
        quote = null
      }
    } else if (char === '#') break
    else if ('"\'`'.includes(char)) quote = closingOf(line, i)
    else if ('([{'.includes(char)) {
      depth++
      brackets.push(char === '(' && opensHead(`${nesting.code} ${line.slice(0, i)}`))
    } else if (')]}'.includes(char)) {
      depth--
      if (brackets.pop()) headEnd = i + 1
    }
  }
  const code = line.slice(0, i).trimEnd()
  if (!code) return { ...nesting, quote }
  const continues = headEnd === code.length || wantsBody(code) || needsContinuation(code)
  return { depth, brackets, quote, code, continues }
}

/** The last line of the statement that starts at line `start`. */
export function findChunkEnd(lines: Lines, start: number): number {
  const last = lines.getLineCount()
  let nesting: Nesting = { depth: 0, brackets: [], quote: null, code: '', continues: false }
  for (let line = start; line < last; line++) {
    nesting = readLine(lines.getLineContent(line), nesting)
    if (!nesting.quote && nesting.depth <= 0 && !nesting.continues) return line
  }
  return last
}

/** The first line from `start` on that isn't blank, or the last line. */
export function firstFilledLine(lines: Lines, start: number): number {
  let line = start
  while (line < lines.getLineCount() && lines.getLineContent(line).trim() === '') line++
  return line
}
