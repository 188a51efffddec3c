import { useEffect, useState } from 'react'

/** What the newest question answered; null until it has. Answers to earlier ones are dropped. */
export function useAnswer<T>(ask: () => Promise<T>): T | null {
  const [settled, setSettled] = useState<{ ask: unknown; answer: T } | null>(null)
  useEffect(() => {
    let isWanted = true
    void ask().then((answer) => isWanted && setSettled({ ask, answer }))
    return () => {
      isWanted = false
    }
  }, [ask])
  return settled?.ask === ask ? settled.answer : null
}
