import { createStore } from 'zustand'
import { type CompletionCandidate, type CompletionResult, getCompletions } from './candidates'
import { hasWord } from './scan'
import { createSessionNames } from './session-names'
import { expandSnippet } from './snippets'

export type Place = { text: string; offset: number }

/** Where a caret stands in the window, and its line's height. */
export type CaretRect = { left: number; top: number; height: number }

/** The script editor or the console input, as completion sees it. */
export type CompletionHost = {
  /** The text and the cursor's offset in it; null while the host doesn't have the focus. */
  place(): Place | null
  /** Where to hang the list for a name that begins at `from`; null when that is out of sight. */
  caretRect(from: number): CaretRect | null
  /** Replaces the text from `from` to `to` and puts the cursor `caret` characters after `from`. */
  insert(edit: CompletionEdit): void
}

export type CompletionEdit = { from: number; to: number; insertText: string; caret: number }

/** The open list. `from` and `to` enclose the text that an accepted candidate replaces. */
export type CompletionState = {
  candidates: CompletionCandidate[]
  selected: number
  /** The user has asked for the list or moved in it. */
  isWanted: boolean
  from: number
  to: number
  caret: CaretRect
}

/** Before a name that is only being given: that of a result, or of a function's argument. */
const BEFORE_NEW_NAME = /(?:->>?|(?:\bfunction|\\)\s*\((?:[^()]*,)?)\s*$/

type Trigger = 'typing' | 'manual' | 'acceptance'

function opensPopup({ candidates, from, to, quoted }: CompletionResult, text: string, trigger: Trigger): boolean {
  if (candidates.length === 0) return false
  if (trigger === 'manual') return true
  // The name just accepted is not offered again.
  if (to > from) return trigger === 'typing'
  // Only a quote that opens a string invites a name.
  return text[from - 1] === '"' ? quoted : /[$(:[]/.test(text.charAt(from - 1))
}

function insertionOf({ kind, insertText, cursorOffset = 0 }: CompletionCandidate) {
  return kind === 'snippet' ? expandSnippet(insertText) : { text: insertText, caret: insertText.length + cursorOffset }
}

export type Completer = ReturnType<typeof createCompleter>

/** R completion for one host. `store` holds the open list, or null while it is closed. */
export function createCompleter(host: CompletionHost) {
  const store = createStore<CompletionState | null>(() => null)
  let lastQuery: (Place & { trigger: Trigger }) | null = null

  // An answer may come seconds late, when the user has long gone elsewhere.
  const names = createSessionNames(() => {
    const now = lastQuery && host.place()
    if (lastQuery && now?.offset === lastQuery.offset && now.text === lastQuery.text) run(now, lastQuery.trigger)
  })

  function run({ text, offset }: Place, trigger: Trigger) {
    const result = getCompletions(text, offset, names.deps())
    names.fetchWanted(result.wants)
    const { candidates, from, to } = result
    const caret = opensPopup(result, text, trigger) && host.caretRect(from)
    const previous = store.getState()
    const selected = previous && previous.selected < candidates.length ? previous.selected : 0
    // Typing on leaves it the same list as long as it is for the same name.
    const isWanted = trigger === 'manual' || (previous?.from === from && previous.isWanted)
    store.setState(caret ? { candidates, selected, isWanted, from, to, caret } : null, true)
  }

  function query(trigger: Trigger = 'typing') {
    const place = host.place()
    if (!place) return close()
    lastQuery = { ...place, trigger }
    names.fetchMissingLists()
    run(place, trigger)
  }

  function close() {
    lastQuery = null
    store.setState(null, true)
  }

  function setSelected(selected: number) {
    if (store.getState()) store.setState({ selected, isWanted: true })
  }

  function move(delta: number) {
    const state = store.getState()
    if (state) setSelected((state.selected + delta + state.candidates.length) % state.candidates.length)
  }

  function accept(index?: number) {
    const state = store.getState()
    const candidate = state?.candidates[index ?? state.selected]
    if (!state || !candidate) return
    close()
    const { text, caret } = insertionOf(candidate)
    host.insert({ from: state.from, to: state.to, insertText: text, caret })
    query('acceptance')
  }

  /** There is a candidate for nearly every word, so Enter leaves one that already means something to the line. */
  function takesEnter({ candidates, selected, isWanted, from, to }: CompletionState): boolean {
    const { text = '' } = lastQuery ?? {}
    const before = text.slice(0, from)
    const word = text.slice(from, to)
    if (isWanted) return true
    // After an opening bracket the line is meant to end.
    if (word === '') return /[\p{L}\w.`](\$|:::?)$/u.test(before)
    if (!candidates[selected]?.label.startsWith(word) || BEFORE_NEW_NAME.test(before)) return false
    const isOffered = candidates.some(({ label }) => label === word)
    return !isOffered && !names.knows(word, text) && !hasWord(before, word) && !hasWord(text.slice(to), word)
  }

  const popupKeys: Record<string, () => void> = {
    ArrowDown: () => move(1),
    ArrowUp: () => move(-1),
    Enter: accept,
    Tab: accept,
    Escape: close,
  }

  /** To be given every key before the host acts on it. True when the open list used it up. */
  function handleKey(key: string): boolean {
    const state = store.getState()
    const action = state && (key !== 'Enter' || takesEnter(state)) && popupKeys[key]
    if (action) action()
    else if (['Enter', 'Escape', 'ArrowLeft', 'ArrowRight', 'Home', 'End'].includes(key)) close()
    return Boolean(action)
  }

  return { store, query, close, setSelected, accept, handleKey, watchSession: names.watch }
}
