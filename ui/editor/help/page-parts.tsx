/*
 * Supplies the layout pieces that the help views share, so that they look alike. Page scrolls and
 * sets the text style, Section puts a heading row above its content, and Chip and Link are the
 * shared Button in two fixed looks.
 */
import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { ScrollArea } from '@/core/components/ScrollArea'

/** A view that scrolls as a whole. */
export function Page({ children }: { children: ReactNode }) {
  return (
    <ScrollArea className="flex-1">
      <div className="select-text space-y-5 p-4 text-soft text-xs leading-5">{children}</div>
    </ScrollArea>
  )
}

export function PageTitle({ children, aside }: { children: ReactNode; aside?: ReactNode }) {
  return (
    <h2 className="font-semibold text-base text-fg">
      {children} {aside && <span className="ml-0.5 font-normal text-muted text-xs">{aside}</span>}
    </h2>
  )
}

type SectionProps = { title: string; icon?: LucideIcon; aside?: ReactNode; children: ReactNode }

/**
 * The icon is renamed with a capital because JSX takes a lowercase tag for an HTML element. The
 * heading's flex-1 pushes aside to the right edge.
 */
export function Section({ title, icon: Icon, aside, children }: SectionProps) {
  return (
    <section className="space-y-1.5">
      <div className="flex min-h-6 items-center gap-1.5">
        {Icon && <Icon className="size-3.5 text-muted" />}
        <h3 className="flex-1 font-semibold text-fg">{title}</h3>
        {aside}
      </div>
      {children}
    </section>
  )
}

export function Chips({ children }: { children: ReactNode }) {
  return <div className="flex flex-wrap gap-1.5">{children}</div>
}

/**
 * className is taken out of the props so that the spread can't replace the combined classes.
 * Standing last, the spread does let a caller override variant or size.
 */
export function Chip({ className, ...props }: ButtonProps) {
  return <Button variant="outline" size="xs" className={cn('max-w-full px-2 hover:text-fg', className)} {...props} />
}

/**
 * Removes the button's height, padding and nowrap so that a long title wraps like text.
 */
export function Link({ className, ...props }: ButtonProps) {
  const asText = 'h-auto whitespace-normal rounded-none p-0 text-left'
  return <Button variant="link" size="xs" className={cn(asText, className)} {...props} />
}
