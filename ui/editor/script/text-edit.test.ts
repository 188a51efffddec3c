/*
 * Covers an insertion at the end, a replaced character, repeated letters, and emoji that share one
 * half of their surrogate pairs.
 */
import { expect, test } from 'vitest'
import { minimalEdit } from './text-edit'

test.each([
  ['a\nb', 'a\nb\nc', { from: 3, to: 3, text: '\nc' }],
  ['f(1, 2)', 'f(9, 2)', { from: 2, to: 3, text: '9' }],
  ['aaa', 'aa', { from: 2, to: 3, text: '' }],
  ['x😀', 'x😁', { from: 1, to: 3, text: '😁' }],
  ['😀x', '🈀x', { from: 0, to: 2, text: '🈀' }],
])('%j becomes %j', (before, after, edit) => {
  expect(minimalEdit(before, after)).toEqual(edit)
})
