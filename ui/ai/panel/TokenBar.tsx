import { cn } from '@/core/components/cn'
import { Tooltip } from '@/core/components/Tooltip'

const short = (tokens: number) => (tokens < 1000 ? String(tokens) : `${(tokens / 1000).toFixed(1)}K`)

function colourOf(percent: number): string {
  if (percent < 50) return 'bg-success'
  return percent < 80 ? 'bg-warning' : 'bg-error'
}

/** How much of the model's context window the conversation takes. */
export function TokenBar({ used, total }: { used: number; total: number }) {
  const percent = total === 0 ? 0 : Math.min((used * 100) / total, 100)
  return (
    <Tooltip text={`${short(used)} / ${short(total)} tokens`}>
      <div className="ml-auto flex flex-none items-center gap-1.5 text-2xs text-muted tabular-nums">
        <div
          role="progressbar"
          aria-label="Context window"
          aria-valuenow={percent}
          className="h-1 w-7 overflow-hidden rounded-full bg-fg/15"
        >
          <div className={cn('h-full transition-[width]', colourOf(percent))} style={{ width: `${percent}%` }} />
        </div>
        {short(used)}/{short(total)}
      </div>
    </Tooltip>
  )
}
