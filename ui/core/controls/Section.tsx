/*
 * Stacks controls under an optional heading, and sets small muted text for remarks.
 */
import type { ReactNode } from 'react'

type SectionProps = {
  /**
   * Also names the region for assistive technology. Without it the whole heading row is left out,
   * `aside` included.
   */
  title?: string
  /** At the right end of the heading. */
  aside?: ReactNode
  children: ReactNode
}

export function Section({ title, aside, children }: SectionProps) {
  return (
    <section aria-label={title} className="flex flex-col gap-2 px-4 py-3">
      {title && (
        <div className="flex items-center justify-between gap-3">
          <h3 className="font-semibold text-2xs text-soft uppercase tracking-wider">{title}</h3>
          {aside}
        </div>
      )}
      {children}
    </section>
  )
}

export function Note({ children }: { children: ReactNode }) {
  return <p className="text-2xs text-muted">{children}</p>
}
