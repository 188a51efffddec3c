import { useEffect, useState } from 'react'
import { rClient } from '@/core/r/client'
import { settled } from '@/core/r/run'
import { useSessionStore } from '@/core/stores/session'
import type { Plan } from './plan'

/** The plan as Run would take it, for the preview. Until R has answered, that is the guarded code, which always does. */
export function usePlainest(plan: Plan): Plan {
  const { plain, inputs } = plan
  const condition = plain?.condition ?? ''
  const [met, setMet] = useState('')
  // Before data is chosen there is none to guard.
  const isBlank = inputs.length === 0
  // A busy R would answer for every key that was typed meanwhile. What it ran may also have changed the answer.
  const canAsk = useSessionStore(({ isExecuting }) => !isExecuting) && condition !== '' && !isBlank
  useEffect(() => {
    if (!canAsk) return
    let isLatest = true
    void settled(rClient.judge(condition)).then((reply) => {
      if (isLatest) setMet(reply.success && reply.holds ? condition : '')
    })
    return () => {
      isLatest = false
    }
  }, [condition, canAsk])
  return plain && (isBlank || met === condition) ? { ...plan, body: plain.body } : plan
}
