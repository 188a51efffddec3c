export type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

const FUNCTION_KEYS = ['F1', 'F3', 'F5', 'F7', 'F12']
const EDITING_LETTERS = 'acvxyz'
// Hide, minimize and quit belong to the system.
const MAC_LETTERS = 'hmq'

/** Whether the browser would answer a key with a window, a bar or a page of its own. */
export function isBrowserShortcut(press: KeyPress, isMac: boolean): boolean {
  if (FUNCTION_KEYS.includes(press.key)) return true
  if (press.altKey) return !press.ctrlKey && press.key === 'Home'
  if (!(isMac ? press.metaKey : press.ctrlKey)) return false
  // On a keyboard without Latin letters the browser goes by the key's place.
  const letter = (/^\p{ASCII}$/u.test(press.key) ? press.key : press.code.replace(/^Key/, '')).toLowerCase()
  if (!/^[a-z]$/.test(letter)) return press.key === 'F4' || (press.shiftKey && press.key === 'Delete')
  if (press.shiftKey) return letter !== 'z' && letter !== 'v'
  return !EDITING_LETTERS.includes(letter) && !(isMac && MAC_LETTERS.includes(letter))
}
