import { useEffect, useRef } from 'react'

/** `close` for one opening of a dialog: a load that ends late must not close the next one. */
export function useClose(close: () => void): () => void {
  const isOpen = useRef(false)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])
  return () => {
    if (isOpen.current) close()
  }
}
