/*
 * Draws a boxed message whose tone sets its icon, colours and ARIA role together.
 */
import { CircleAlert, Info, type LucideIcon, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '@/core/components/cn'

/**
 * The roles differ in urgency: screen readers announce "alert" at once and "status" politely,
 * while "note" is not a live region.
 */
const TONES = {
  note: { Icon: Info, role: 'note', colors: 'text-muted' },
  warning: { Icon: TriangleAlert, role: 'status', colors: 'border-warning/30 bg-warning/8 text-warning' },
  error: { Icon: CircleAlert, role: 'alert', colors: 'border-error/30 bg-error/8 text-error' },
}

type NoticeProps = { tone: keyof typeof TONES; icon?: LucideIcon; children: ReactNode }

/**
 * A given `icon` replaces the tone's own; role and colours still follow the tone.
 */
export function Notice({ tone, icon: Icon = TONES[tone].Icon, children }: NoticeProps) {
  const { role, colors } = TONES[tone]
  return (
    <p role={role} className={cn('wrap-anywhere flex select-text gap-2 rounded-md border px-3 py-2', colors)}>
      <Icon className="mt-0.5 size-3.5" />
      {children}
    </p>
  )
}
