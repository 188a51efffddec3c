import { useEffect, useRef, useState } from 'react'
import { errorMessage } from '@/core/r/errors'

export type RequestState<T> = { value?: T; loading: boolean; error?: string }

export type Request<T> = RequestState<T> & {
  /** Gives the state that it ended in, or nothing when nobody waits for it any more. */
  run(ask: () => Promise<T>): Promise<RequestState<T> | undefined>
  clear(): void
}

/** One question to a service at a time: a newer one, `clear` or the component's end drops a late answer. */
export function useRequest<T>(): Request<T> {
  const [state, setState] = useState<RequestState<T>>({ loading: false })
  const newest = useRef(0)
  useEffect(() => () => void newest.current++, [])

  return {
    ...state,
    async run(ask) {
      const turn = ++newest.current
      setState(({ value }) => ({ value, loading: true }))
      const outcome = await (async () => ask())().then(
        (value) => ({ value, loading: false }),
        (failure) => ({ error: errorMessage(failure), loading: false }),
      )
      if (turn !== newest.current) return undefined
      // A failure leaves the earlier answer in place.
      setState((earlier) => ({ ...earlier, ...outcome }))
      return outcome
    },
    clear() {
      newest.current++
      setState({ loading: false })
    },
  }
}
