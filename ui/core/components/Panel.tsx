import { type LucideIcon, Search } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from './cn'
import { Input } from './fields'

/** A column that fills the room the layout gives it, as a named region. */
export function Panel({ label, className, ...props }: ComponentProps<'section'> & { label: string }) {
  return (
    <section
      aria-label={label}
      className={cn('flex size-full min-h-0 min-w-0 flex-1 flex-col', className)}
      {...props}
    />
  )
}

type PanelHeaderProps = { title?: ReactNode; className?: string; children?: ReactNode }

/** The one header of every panel: the title at the left, the children at the right. */
export function PanelHeader({ title, className, children }: PanelHeaderProps) {
  return (
    <header className={cn('flex h-8 flex-none items-center gap-0.5 border-b bg-panel pr-1.5 pl-3 text-xs', className)}>
      {title && (
        <h2 className="flex flex-1 items-center gap-2 overflow-hidden whitespace-nowrap font-semibold">{title}</h2>
      )}
      {children}
    </header>
  )
}

type EmptyStateProps = {
  icon?: LucideIcon
  title: ReactNode
  hint?: ReactNode
  tone?: 'quiet' | 'error'
  className?: string
  /** The way out: a button or two. */
  children?: ReactNode
}

/** What a panel shows instead of its content: what will be there, or what went wrong. */
export function EmptyState({ icon: Icon, title, hint, tone = 'quiet', className, children }: EmptyStateProps) {
  return (
    <div
      className={cn(
        'flex min-h-0 flex-1 flex-col items-center justify-center-safe gap-1 overflow-y-auto p-4 text-center text-xs',
        className,
      )}
    >
      {Icon && <Icon className="mb-1.5 size-6 text-muted opacity-60" />}
      <p className={cn('wrap-anywhere', tone === 'error' ? 'select-text text-error' : 'text-soft')}>{title}</p>
      {hint && <p className="wrap-anywhere max-w-80 select-text text-muted">{hint}</p>}
      {children && <div className="mt-2 flex flex-wrap justify-center gap-2">{children}</div>}
    </div>
  )
}

type SearchBoxProps = Omit<ComponentProps<'input'>, 'onChange'> & { onChange(text: string): void }

export function SearchBox({ onChange, className, ...props }: SearchBoxProps) {
  return (
    <div className={cn('relative flex flex-none items-center', className)}>
      <Search className="pointer-events-none absolute left-2 size-3.5 text-muted" />
      <Input
        role="searchbox"
        aria-label={props.placeholder}
        className="pl-7"
        onChange={(event) => onChange(event.target.value)}
        {...props}
      />
    </div>
  )
}
