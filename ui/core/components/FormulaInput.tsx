import { useState } from 'react'
import { cn } from './cn'
import { Input } from './fields'
import { complete, suggestionsAt } from './formula-completion'
import { OptionList } from './OptionList'
import { useOptionList } from './use-option-list'

export const R_FUNCTIONS: readonly string[] = `
  abs ceiling floor round sqrt log log10 exp sum prod cumsum cumprod diff mean median var sd max min range
  which.max which.min is.na is.nan is.null is.numeric is.character is.integer as.numeric as.character as.integer
  as.logical as.Date paste paste0 nchar substr toupper tolower trimws gsub sub grepl ifelse pmax pmin rank rev sort
  order unique duplicated table nrow ncol length seq seq_along rep`
  .trim()
  .split(/\s+/)

type Props = {
  value: string
  onChange(text: string): void
  suggestions: readonly string[]
  /** Enter while the list is closed. Without it, Enter does what it does in any field. */
  onEnter?(): void
  placeholder?: string
  className?: string
}

/** A one-line box for an R expression that completes names. */
export function FormulaInput(props: Props) {
  const { value, onChange, suggestions, onEnter, placeholder = 'e.g. A + B  or  sqrt(x)', className } = props
  const [matches, setMatches] = useState<readonly string[]>([])
  const list = useOptionList({ items: matches, onPick: insert, onEnter, opensOnArrow: false })

  function insert(word: string) {
    const input = list.input.current
    const { text, caret } = complete(value, input?.selectionStart ?? value.length, word)
    onChange(text)
    // Set here as well, so that the caret is in its place before the next key arrives.
    if (input) input.value = text
    input?.setSelectionRange(caret, caret)
  }

  const field = (
    <Input
      {...list.inputProps}
      className={cn('font-mono', className)}
      value={value}
      placeholder={placeholder}
      onChange={({ target }) => {
        onChange(target.value)
        setMatches(suggestionsAt(target.value, target.selectionStart ?? target.value.length, suggestions))
        list.open()
      }}
    />
  )
  return (
    <OptionList list={list} anchor={field} className="font-mono">
      {(word) => <span className="truncate">{word}</span>}
    </OptionList>
  )
}
