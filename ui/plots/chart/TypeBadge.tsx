import { TYPE_BADGE, type VarType } from './var-types'

export function TypeBadge({ type }: { type: VarType }) {
  const color = TYPE_BADGE[type]
  return (
    <span
      className="w-8 flex-none rounded-sm text-center font-mono text-2xs"
      // With some of the text's colour in it, it can be read on a light ground too.
      style={{ background: `${color}26`, color: `color-mix(in srgb, ${color} 70%, var(--color-fg))` }}
    >
      {type}
    </span>
  )
}
