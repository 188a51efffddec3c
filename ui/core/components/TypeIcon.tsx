import { type CompletionKind, iconFor } from '../type-icons'
import { cn } from './cn'

type TypeIconProps = { kind: CompletionKind; rType?: string; className?: string }

/** What kind of thing a name stands for. It takes a line's height, and so sits beside a text's first line. */
export function TypeIcon({ kind, rType, className }: TypeIconProps) {
  const { glyph: Glyph, color, tip } = iconFor(kind, rType)
  return (
    <span title={tip} className={cn('flex h-lh flex-none items-center justify-center', className)} style={{ color }}>
      <Glyph className="size-3 stroke-2" />
    </span>
  )
}
