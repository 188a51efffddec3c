/*
 * Zero gives an empty text, and 5 GB still reads in MB.
 */
import { expect, test } from 'vitest'
import { formatBytes } from './format-bytes'

test.each([
  [0, ''],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1024 ** 2, '1.0 MB'],
  [5 * 1024 ** 3, '5120.0 MB'],
])('%d bytes read "%s"', (bytes, text) => expect(formatBytes(bytes)).toBe(text))
