import { expect, test } from 'vitest'
import { splitBlocks } from './blocks'

test.each([
  [['# Title\n\n', 'Text\nmore\n\n\n', '| a |\n|---|\n| 1 |']],
  [['```r\nx\n\ny\n```\n\n', 'After']],
  [['````\n```\n\nx\n```\n\ny\n````\n\n', '~~~\n\nstill open\n\nhere']],
  [['```inline``` code\n\n', 'After']],
  [['1. one\n\n   more\n\n2. two\n\n3']],
  [['- a\n\n- b\n\n', '**Bold**']],
])('%j are drawn apart', (blocks) => {
  expect(splitBlocks(blocks.join(''))).toEqual(blocks)
})
