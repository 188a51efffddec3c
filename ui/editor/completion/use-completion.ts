import { useEffect, useState } from 'react'
import { type Completer, type CompletionHost, createCompleter } from './completer'

/** The completer of a component, which lives as long as the component. `makeHost` is called once. */
export function useCompletion(makeHost: () => CompletionHost): Completer {
  const [completer] = useState(() => createCompleter(makeHost()))
  useEffect(() => completer.watchSession(), [completer])
  return completer
}
