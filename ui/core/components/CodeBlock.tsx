import type { ComponentProps } from 'react'
import { cn } from './cn'

/** Generated R code, shown for reading and selecting. Give it an `aria-label`, and a height to scroll in. */
export function CodeBlock({ className, ...props }: ComponentProps<'pre'>) {
  return (
    <pre
      className={cn(
        'wrap-anywhere select-text overflow-auto whitespace-pre-wrap rounded-md border bg-canvas px-3 py-2',
        'font-mono text-soft text-xs',
        className,
      )}
      {...props}
    />
  )
}

/** A `CodeBlock` under its name. */
export function CodePane({ label, ...props }: ComponentProps<'pre'> & { label: string }) {
  return (
    <div className="flex flex-none flex-col gap-1">
      <span className="text-muted">{label}</span>
      <CodeBlock aria-label={label} {...props} />
    </div>
  )
}
