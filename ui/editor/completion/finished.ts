import type { CompletionCandidate } from './candidates'
import { analyzeContext } from './context'
import type { EnvIndex } from './env-index'
import { scan } from './scan'
import { R_KEYWORDS } from './snippets'

/** Whether the code before `end` uses `name` other than by calling it. R need not have heard of it yet. */
function isVariableAbove(text: string, end: number, name: string): boolean {
  const { mask } = scan(text, end)
  const uses = new RegExp(`(?<![\\w.])${name.replaceAll('.', '\\.')}(?![\\w.(])`, 'g')
  return [...text.slice(0, end).matchAll(uses)].some(({ index }) => !mask[index])
}

/**
 * Whether a line may end with what stands before the cursor, so that Enter is meant to end it. There is a candidate
 * for nearly everything: `iris` would become `is.relistable()`, and `list(` would become `list(... = `.
 */
export function isFinished(text: string, offset: number, candidates: CompletionCandidate[], index: EnvIndex): boolean {
  const context = analyzeContext(text, offset, () => false)
  if (context.type === 'none') return true
  const { type, prefix, from } = context
  if (candidates.some(({ insertText }) => insertText === prefix)) return true
  if (type === 'member' || type === 'package') return false
  if (type === 'namespace') return index.packageValues.has(prefix)
  return (
    prefix === '' ||
    // A field of something unknown, a slot or a help topic.
    /[$@?]/.test(text.charAt(from - 1)) ||
    R_KEYWORDS.includes(prefix) ||
    index.byName.has(prefix) ||
    index.packageValues.has(prefix) ||
    isVariableAbove(text, from, prefix)
  )
}
