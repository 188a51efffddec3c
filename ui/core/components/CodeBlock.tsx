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
