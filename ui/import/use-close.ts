import { useEffect, useRef } from 'react'

/** Tells a load that ends late whether the form that started it is still shown. */
export function useIsOpen(): () => boolean {
  const isOpen = useRef(false)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  return () => isOpen.current
}

/** `close` for one opening of a dialog: a load that ends late must not close the next one. */
export function useClose(close: () => void): () => void {
  const isOpen = useIsOpen()
  return () => {
    if (isOpen()) close()
  }
}
