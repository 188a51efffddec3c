/*
 * Draws one basemap as a button with a preview, its name and its provider. The parent owns the
 * selection and the lock; the card itself remembers only whether its picture has loaded.
 */
import { Check, Lock } from 'lucide-react'
import { useState } from 'react'
import { cn } from '@/core/components/cn'
import type { BasemapDefinition } from './basemaps'

/**
 * A locked card is a disabled button, so `onClick` doesn't fire. `active` and `locked` are
 * independent, and with both set the lock and the check mark are both drawn.
 */
type BasemapCardProps = { def: BasemapDefinition; active: boolean; locked: boolean; onClick(): void }

export function BasemapCard({ def, active, locked, onClick }: BasemapCardProps) {
  // The picture shows only once it is there: offline, the calm ground stays.
  const [hasPicture, setHasPicture] = useState(false)
  // The image is mounted but invisible from the start, because it has to load before `onLoad` can
  // reveal it. If loading fails, the `previewBg` ground remains.
  return (
    <button
      type="button"
      title={def.name}
      aria-pressed={active}
      disabled={locked}
      onClick={onClick}
      className={cn(
        'relative flex min-w-0 flex-col overflow-hidden rounded-md border text-left outline-offset-1 transition-colors',
        'enabled:active:bg-press enabled:hover:bg-hover disabled:opacity-50',
        active ? 'border-accent ring ring-accent' : 'enabled:hover:border-muted/50',
      )}
    >
      <span className="relative grid h-16 place-items-center" style={{ background: def.previewBg }}>
        {def.previewUrl && (
          <img
            src={def.previewUrl}
            alt=""
            draggable={false}
            className={cn('absolute size-full object-cover', !hasPicture && 'invisible')}
            onLoad={() => setHasPicture(true)}
          />
        )}
        {locked && <Lock className="size-6 rounded-full bg-black/55 p-1.5 text-white" />}
        {active && <Check className="absolute top-1 right-1 rounded-full bg-accent stroke-3 p-0.5 text-on-accent" />}
      </span>
      <span className="px-2 pt-1 font-medium">{def.name}</span>
      <span className="truncate px-2 pb-1 text-2xs text-muted">{def.provider}</span>
    </button>
  )
}
