import { useEffect, useState } from 'react'
import { useSessionStore } from '@/core/stores/session'

/**
 * For a dialog whose work waits for R: begins it once R is idle. Until then the dialog can be closed, which withdraws the
 * work, since a calculation can only be ended outside.
 */
export function useWhenIdle(isOpen = true) {
  const isExecuting = useSessionStore((session) => session.isExecuting)
  const [work, setWork] = useState<(() => void) | null>(null)
  useEffect(() => {
    if (!work || (isOpen && isExecuting)) return
    setWork(null)
    if (isOpen) work()
  }, [work, isOpen, isExecuting])
  return { isWaiting: work !== null, whenIdle: (next: () => void) => setWork(() => next) }
}
