import { expect, test } from 'vitest'
import { resolveContextSize } from './providers'

test.each([
  ['openai', 'gpt-4.1', '8192', 4096, 1_000_000],
  ['ollama', 'llama3.1', ' 32768 ', 4096, 32_768],
  ['ollama', 'llama3.1', '4096.9', null, 4096],
  ['ollama', 'llama3.1', '8e3', null, 8000],
  ['ollama', 'llama3.1', '0x10', 4096, 4096],
  ['ollama', 'llama3.1', '-5', 0, 128_000],
  ['ollama', 'llama3.1', '1e999', null, 128_000],
])('%s with %s, set to "%s" and reporting %s, has a window of %s', (provider, model, override, detected, expected) => {
  expect(resolveContextSize(provider, model, { [`${provider}_ctx`]: override }, detected)).toBe(expected)
})
