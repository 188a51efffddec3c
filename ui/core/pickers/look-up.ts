/** Questions to R about an object, asked once and remembered until the session may have changed. */
import { useEffect, useEffectEvent, useState } from 'react'
import { create } from 'zustand'
import { selKey } from '../object-key'
import { onEvaluated } from '../r/run'
import { useEnvironmentStore } from '../stores/environment'
import type { ObjectAddress } from './listed-objects'

export type LookUp<Answer> = (address: ObjectAddress) => Promise<Answer>

const useEpoch = create(() => 0)
const forgetAll = () => useEpoch.setState((epoch) => epoch + 1, true)
onEvaluated(forgetAll)
// Loading a file or changing a database table needs no evaluation.
useEnvironmentStore.subscribe((now, before) => now.environments !== before.environments && forgetAll())

const keyOf = ({ accessPath, envName }: ObjectAddress) => selKey(accessPath, envName)

/** `ask` with a memory. A failed request answers `fallback`, and says nothing. */
export function remembered<Answer>(ask: LookUp<Answer>, fallback: Answer): LookUp<Answer> {
  const answers = new Map<string, Promise<Answer>>()
  useEpoch.subscribe(() => answers.clear())
  return (address) => {
    const answer = answers.get(keyOf(address)) ?? ask(address).catch(() => fallback)
    answers.set(keyOf(address), answer)
    return answer
  }
}

/** Keeps the answers about these objects up to date. An old answer stands until the new one has arrived. */
export function useLookUp<Answer>(lookUp: LookUp<Answer>, addresses: readonly ObjectAddress[]) {
  const [answers, setAnswers] = useState<ReadonlyMap<string, Answer>>(new Map())
  const question = [useEpoch(), ...addresses.map(keyOf)].join('\n')
  const isCurrent = useEffectEvent((asked: string) => asked === question)
  const ask = useEffectEvent((asked: string) => {
    for (const address of addresses) {
      void lookUp(address).then((answer) => {
        if (isCurrent(asked)) setAnswers((old) => new Map(old).set(keyOf(address), answer))
      })
    }
  })
  useEffect(() => ask(question), [question])
  return (address: ObjectAddress) => answers.get(keyOf(address))
}
