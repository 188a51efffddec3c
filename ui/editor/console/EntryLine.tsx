import { memo } from 'react'
import type { ConsoleEntry, ConsoleEntryType } from '@/core/stores/session'

const STYLES: Record<ConsoleEntryType, string> = {
  // The further lines of a command stand under its first, not under the prompt.
  input: 'pl-[2ch] text-accent indent-[-2ch] *:not-first:indent-0',
  output: 'text-fg',
  error: 'text-error',
  info: 'text-muted',
}

const LINES_PER_PIECE = 200
const PIECE = new RegExp(`(?:[^\\n]*\\n){1,${LINES_PER_PIECE}}|[^\\n]+`, 'g')

export const shownText = ({ type, text }: ConsoleEntry) => (type === 'input' ? `> ${text}` : text)

export const lineCount = (text: string) => text.replace(/\n$/, '').split('\n').length

export const EntryLine = memo(function EntryLine({ entry }: { entry: ConsoleEntry }) {
  const text = shownText(entry)
  return (
    <div data-entry-type={entry.type} className={STYLES[entry.type]}>
      {lineCount(text) <= LINES_PER_PIECE ? text : text.match(PIECE)?.map(piece)}
    </div>
  )
})

/** The echo of a whole script is laid out only where it is seen. */
function piece(text: string, index: number) {
  const style = { contentVisibility: 'auto', containIntrinsicHeight: `auto ${lineCount(text)}lh` } as const
  return (
    // Room for the prompt, which hangs out to the left of the first piece and would be clipped.
    <div key={index} style={style} className="ml-[-2ch] pl-[2ch]">
      {text}
    </div>
  )
}
