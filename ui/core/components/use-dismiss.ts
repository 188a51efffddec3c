import { type RefObject, useEffect, useEffectEvent } from 'react'

/** The popups that are open, the topmost last. */
const stack: object[] = []

/** Closes a popup on a press outside `ref`, and on Escape while it is the topmost thing. */
export function useDismiss(ref: RefObject<HTMLElement | null>, onDismiss: () => void, active = true): void {
  const dismiss = useEffectEvent(onDismiss)

  useEffect(() => {
    if (!active) return
    const onPress = (event: PointerEvent) => {
      if (ref.current && !event.composedPath().includes(ref.current)) dismiss()
    }
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || stack.at(-1) !== ref) return
      event.preventDefault()
      event.stopImmediatePropagation()
      dismiss()
    }
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    window.addEventListener('pointerdown', onPress, options)
    window.addEventListener('keydown', onKey, options)
    stack.push(ref)
    return () => {
      listening.abort()
      stack.splice(stack.indexOf(ref), 1)
    }
  }, [ref, active])
}
