/*
 * Checks isBrowserShortcut on and off a Mac, with chords written as short text.
 */
import { expect, test } from 'vitest'
import { isBrowserShortcut } from './shortcuts'

function press(chord: string) {
  // 'Ctrl+т@KeyN' gives key 'т' and code 'KeyN'; 'F5' has no '@', so both are 'F5'.
  const [key = '', code = key] = chord.split('+').at(-1)?.split('@') ?? []
  const held = (modifier: string) => chord.includes(`${modifier}+`)
  return { key, code, ctrlKey: held('Ctrl'), metaKey: held('Cmd'), altKey: held('Alt'), shiftKey: held('Shift') }
}

test.each([
  [false, true, ['Ctrl+n', 'Ctrl+w', 'Ctrl+s', 'Ctrl+Shift+C', 'Ctrl+Shift+Delete', 'F5', 'Ctrl+F4', 'Ctrl+т@KeyN']],
  [false, false, ['n', 'Ctrl+c', 'Ctrl+Shift+Z', 'Ctrl+Backspace', 'Ctrl+ArrowLeft', 'Ctrl+Alt+q', 'Ctrl+с@KeyC']],
  [true, true, ['Cmd+t', 'Cmd+r']],
  [true, false, ['Ctrl+e', 'Cmd+v', 'Cmd+q', 'Alt+ArrowLeft']],
])('on a Mac: %s, kept from the browser: %s', (isMac, isRefused, chords) => {
  // Keeps the chords answered wrongly, so a failure names them.
  expect(chords.filter((chord) => isBrowserShortcut(press(chord), isMac) !== isRefused)).toEqual([])
})
