/*
 * Feeds the output of the quoting helpers to a real R process, so that R's own parser decides
 * whether they hold; only the bare-name test needs no R.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { qualifiedPath, rComment, rName, rStr } from './code'

/**
 * Throws when R exits with an error. The UTF-8 locale lets R parse names such as `größe`.
 */
function evaluate(code: string): string {
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  return execFileSync('R', ['--vanilla', '--no-echo'], { input: `${code}\n`, encoding: 'utf8', env })
}

/**
 * Hex keeps each result on one line: "a\nb" arrives as 610a62, so splitting the output at newlines
 * stays sound.
 */
const hex = (text: string) => Buffer.from(text).toString('hex')
const printAsHex = (expression: string) => `cat(charToRaw(${expression}), "\\n", sep = "")`

const AWKWARD = ['my data', 'if', 'TRUE', 'NA', '.5a', '_x', '1st', 'a`b', 'a\\b', 'a"b', "it's", 'größe', '日本 🗾']
const HOSTILE = ['x\\', 'a\nb\r\n\tc', '\u00011ä', '"); stop("injected', '`; stop("injected"); `']

test('R reads every string and every name back as it was', () => {
  const texts = [...AWKWARD, ...HOSTILE, 'plain.name_2', '.hidden']
  // `quote` keeps the name unevaluated, so no such object has to exist.
  const lines = texts.flatMap((text) => [printAsHex(rStr(text)), printAsHex(`as.character(quote(${rName(text)}))`)])
  expect(evaluate(lines.join('\n')).trim().split('\n')).toEqual(texts.flatMap((text) => [hex(text), hex(text)]))
})

test('plain names stay bare', () => {
  expect(['df', 'a.b_2', '.x', '.'].map(rName)).toEqual(['df', 'a.b_2', '.x', '.'])
})

test('nothing in a comment becomes code', () => {
  expect(evaluate(`${rComment('file\ncat("a")\rcat("b")')}\ncat("end")`)).toBe('end')
})

test('a qualified path reaches its own object, not a global namesake', () => {
  // The global `x` is 0, so a path that lost its environment would print 0 instead of 1 or 2.
  const setUp =
    'x <- iris <- 0; e <- new.env(); e$inner <- new.env(); e$inner$x <- 1; `my env` <- list2env(list(x = 2))'
  const paths = [
    qualifiedPath('x', '.GlobalEnv'),
    qualifiedPath('x', 'e$inner'),
    qualifiedPath('x', 'my env'),
    qualifiedPath('x', '`my env`'),
    qualifiedPath('iris$Sepal.Length[1]', 'package:datasets'),
  ]
  expect(evaluate(`${setUp}\ncat(${paths.join(', ')})`)).toBe('0 1 2 2 5.1')
})
