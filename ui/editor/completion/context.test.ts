/*
 * Checks what analyzeContext makes of the text before the cursor, which stands at the end in each
 * case. toMatchObject compares just the fields that a case lists, so each names those it is about
 * and leaves the others open.
 */
import { expect, test } from 'vitest'
import { analyzeContext } from './context'

/**
 * Only df and other count as data frames; a pipe from any other name yields no columns.
 */
const contextAfter = (text: string) => analyzeContext(text, text.length, (name) => name === 'df' || name === 'other')
const columns = (...frames: string[]) => ({ type: 'column', frames })
/**
 * The length includes the # itself. The cases with 62 and 63 pin down how far back the piped frame
 * is looked for: one character more, and the call is completed as an ordinary one.
 */
const pipeWithComment = (length: number) => `df |> ${'#'.padEnd(length, 'x')}\n filter(`

// Neighbouring cases often differ in one detail. After b = the argument has its name, so a plain
// identifier is due, while == names nothing and f(a == still offers arguments.
test.each([
  ['df$', { type: 'member', object: 'df', quoted: false, prefix: '', from: 3, to: 3 }],
  ['a$b$na', { type: 'member', object: 'b', prefix: 'na', from: 4 }],
  ['df[["my c', { type: 'member', object: 'df', quoted: true, prefix: 'my c', from: 5 }],
  ['f()$', { type: 'identifier' }],
  ['dplyr::fil', { type: 'namespace', pkg: 'dplyr', prefix: 'fil' }],
  ['dplyr:::fil', { type: 'namespace', pkg: 'dplyr' }],
  ['library(', { type: 'package', quoted: false }],
  ['library("s', { type: 'package', quoted: true, prefix: 's' }],
  ['library(dplyr, ', { type: 'argument', fn: 'library' }],
  ['p_load(dplyr, ', { type: 'package' }],
  ['df |> filter(', columns('df')],
  ['df %>%\n  group_by(g, ")") %>%\n  mutate(y = ', columns('df')],
  ['df |> with(other, ', columns('df', 'other')],
  ['filter(df, ', columns('df')],
  ['filter(.data = df, ', columns('df')],
  ['filter(y = df, ', { type: 'argument', fn: 'filter' }],
  ['unknown |> filter(', { type: 'argument' }],
  ['df %$% filter(', { type: 'argument' }],
  ['ggplot(df, aes(', columns('df')],
  ['df |> ggplot(aes(', columns('df')],
  [pipeWithComment(62), columns('df')],
  [pipeWithComment(63), { type: 'argument' }],
  ['f(a = 1, b = ', { type: 'identifier' }],
  ['f(a = g(1, 2), ', { type: 'argument', fn: 'f' }],
  ['f(a == ', { type: 'argument', fn: 'f' }],
  ['f(x[', { type: 'identifier' }],
  ['f({ ', { type: 'identifier' }],
  ['print("me', { type: 'none' }],
  ['print("a\\', { type: 'none' }],
  ['x # me', { type: 'none' }],
  ["# it's\nme", { type: 'identifier', prefix: 'me' }],
  ['1 + 1', { type: 'none' }],
  ['x * .5', { type: 'none' }],
  ['größe', { type: 'none' }],
  ['df[["2', { type: 'member', prefix: '2' }],
])('after %j', (text, context) => {
  expect(contextAfter(text)).toMatchObject(context)
})
