/*
 * Checks which words are offered for the text before a caret and how a chosen one is written in.
 */
import { expect, test } from 'vitest'
import { complete, suggestionsAt } from './formula-completion'

/**
 * Nine words start with "q", one more than a list of suggestions may hold.
 */
const WORDS = ['Mean_x', 'x.1', 'mean', 'median', ...'123456789'.split('').map((digit) => `q${digit}`)]

test.each([
  ['1 + me', ['Mean_x', 'mean', 'median']],
  ['2x.', ['x.1']],
  ['2', []],
  ['mean(', []],
  ['q', WORDS.slice(4, 12)],
])('%s suggests %j', (text, words) => {
  expect(suggestionsAt(`${text} tail`, text.length, WORDS)).toEqual(words)
})

test('a word replaces the fragment before the caret, written as R reads it', () => {
  expect(complete('log(un) + 1', 6, 'unit price')).toEqual({ text: 'log(`unit price`) + 1', caret: 16 })
})
