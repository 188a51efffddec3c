import { expect, test } from 'vitest'
import { findChunkEnd, firstFilledLine, type Lines } from './statement'

const linesOf = (lines: string[]): Lines => ({
  getLineCount: () => lines.length,
  getLineContent: (line) => lines[line - 1] ?? '',
})

test.each([
  ['an open call', ['x <- c(1, 2,', '  3)']],
  ['a pipe', ['df %>%', '  head() |>', '  nrow()']],
  ['blank and comment lines inside a pipe', ['df |>', '  # only the top', '', '  head()']],
  ['a comment that ends in an operator', ['x <- 1 # one +']],
  ['a comment alone', ['# a note,']],
  ['a bracket and a hash in quotes', ['x <- "( #"']],
  ['an escaped quote', ['x <- "a\\"("']],
  ['a string of several lines', ['x <- "one', '', 'two" # done,']],
  ['quotes and a hash in a raw string', ['x <- r"(<b style="color:#fff">', '5" wide', ')"']],
  ['a raw string that ends in a backslash', ["x <- R'--[C:\\]-' # ", "a\\]--'"]],
  ['an apostrophe in a backticked name', ["df$`Driver's age` <- 1"]],
  ['a hash in a backticked name', ['c(`#` = 1)']],
  ['a condition and its body', ['if (FALSE) # never', '  unlink("data")']],
  ['heads within heads', ['for (i in seq(3))', '  while (a &&', '    f(")"))', '', '    g(i)']],
  ['a function whose brace stands alone', ['f <- function(x)', '{', '  x', '}']],
  ['a short function', ['f <- \\(x)', '  x']],
  ['a condition with two bodies', ['if (a) {', '  b', '} else # or', '', '  if (d)', '    e']],
  ['a loop without a head', ['repeat', '  break']],
  ['a keyword apart from its head', ['if', '(FALSE)', '  unlink("data")']],
  ['a name that ends like a keyword', ['x <- or.else']],
  ['a condition with its body on one line', ['if (a) f(b)']],
  ['a call whose name ends like a keyword', ['my.function(x)']],
  ['a closing bracket too many', ['x)']],
])('%s is one statement', (_, statement) => {
  expect(findChunkEnd(linesOf(['before +', ...statement, 'after', 'end']), 2)).toBe(statement.length + 1)
})

test('which line ends continue a statement', () => {
  const continues = (end: string) => findChunkEnd(linesOf([`a ${end} `, 'b', 'c']), 1) === 2
  expect('+ - * / ^ ~ , < > ! <= >= != && || <- -> |> %% %in%'.split(' ').filter((end) => !continues(end))).toEqual([])
  expect(['=', '==', '&', '|', '%'].filter(continues)).toEqual([])
})

test('an unclosed bracket runs to the end of the text', () => {
  expect(findChunkEnd(linesOf(['f(', 'a', '', 'b']), 1)).toBe(4)
})

test('blank lines lead to the next filled line, or the last', () => {
  const lines = linesOf(['', '  ', 'x', '', ''])
  expect([1, 3, 4].map((line) => firstFilledLine(lines, line))).toEqual([3, 3, 5])
})
