import { useEffect } from 'react'
import { pressHotkey } from './hotkeys'

const TAKES_ALL_KEYS = `textarea, select, input:not([type="checkbox"]), [contenteditable], .monaco-editor,
  [role="dialog"], [role="menu"], [role="listbox"]`
const TAKES_ENTER_AND_ESCAPE = 'button, a, input, [role="button"]'
/** The focus can fall out of an open dialog, as when its pressed button is disabled. */
const OPEN_DIALOG = '[role="dialog"][data-state="open"]'

function isMeantForOthers({ key, target, defaultPrevented, repeat }: KeyboardEvent): boolean {
  if (defaultPrevented || document.querySelector(OPEN_DIALOG)) return true
  const within = (selector: string) => target instanceof Element && target.closest(selector) !== null
  if (within(TAKES_ALL_KEYS)) return true
  // A held Enter would commit the row and answer the prompt that follows in one go.
  return (key === 'Enter' || key === 'Escape') && (repeat || within(TAKES_ENTER_AND_ESCAPE))
}

/** The editing keys, on the whole window, for as long as the spatial editor is shown. */
export function useDrawHotkeys(): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!isMeantForOthers(event) && pressHotkey(event)) event.preventDefault()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}
