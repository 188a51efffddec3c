/*
 * Sends messages through toPieces and joinPieces and expects them back unchanged.
 */
import { expect, test } from 'vitest'
import { joinPieces, type ShellMessage, toPieces } from './wire'

test.each([1, 2, 7, 1000])('messages survive pieces of %i characters sent as UTF-8', (length) => {
  const bytes = Uint8Array.from({ length: 256 }, (_, byte) => byte)
  // Covers surrogate pairs, a lone surrogate, each byte value and a result without a value.
  const sent: ShellMessage[] = [
    { type: 'event', channel: 'a', args: ['🌍🌍 ö \0 \ud800', null, { bytes }] },
    { type: 'result', id: 1 },
  ]
  const received: ShellMessage[] = []
  const receive = joinPieces<ShellMessage>((message) => received.push(message))
  // Encoding to UTF-8 and back would spoil a pair cut in half.
  for (const piece of sent.flatMap((message) => toPieces(message, length))) receive(Buffer.from(piece).toString())
  expect(received).toEqual(sent)
})
