/*
 * Supplies the layout that the settings sections share: a folding section, a small heading, a hint
 * line, and a labelled control. A section keeps its own open state, so several can be open
 * together. Setting creates the id that ties a label to its control and hands it to a render
 * function, which must put it on the control.
 */
import { ChevronDown, type LucideIcon } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { cn } from '@/core/components/cn'
import { reveal } from '@/core/components/reveal'

type SettingsSectionProps = {
  icon: LucideIcon
  title: string
  description: string
  defaultOpen?: boolean
  children: ReactNode
}

/** A section that folds. Its content exists while it is closed, so it has loaded by the time it is wanted. */
export function SettingsSection({
  icon: Icon,
  title,
  description,
  defaultOpen = false,
  children,
}: SettingsSectionProps) {
  // defaultOpen counts at mount only; a later change of the property does not fold or unfold the
  // section.
  const [open, setOpen] = useState(defaultOpen)
  // The fold animates a grid row between 0fr and 1fr, which needs no measured height, and the
  // inner overflow-hidden clips the content meanwhile. As closed content stays mounted, inert and
  // invisible keep it out of the tab order and out of sight.
  return (
    <section aria-label={title}>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="group flex w-full items-center gap-3 px-4 py-2.5 text-left"
      >
        <span
          className={cn(
            'grid size-8 flex-none place-items-center rounded-md transition-colors',
            open ? 'bg-pick text-accent' : 'bg-hover text-muted group-hover:bg-press group-hover:text-fg',
          )}
        >
          <Icon />
        </span>
        <span className="grid min-w-0 flex-1">
          <span className="font-medium text-sm">{title}</span>
          <span className="truncate text-muted">{description}</span>
        </span>
        <ChevronDown className={cn('text-muted transition-transform group-hover:text-fg', open && 'rotate-180')} />
      </button>
      <div
        inert={!open}
        // Opened at the dialog's lower edge, it would unfold out of sight.
        onTransitionEnd={({ target, currentTarget }) => {
          // Transitions of controls inside the section bubble up to this handler. Without the
          // target check, a hover colour fading on a button would scroll the section into view.
          // The open check leaves out the end of a closing fold.
          if (open && target === currentTarget) reveal(currentTarget.parentElement)
        }}
        className={cn(
          'grid transition-all duration-200 ease-out',
          open ? 'grid-rows-[1fr]' : 'invisible grid-rows-[0fr]',
        )}
      >
        <div className="overflow-hidden">
          <div className="flex flex-col gap-3 pt-1 pr-4 pb-4 pl-15">{children}</div>
        </div>
      </div>
    </section>
  )
}

export function SubLabel({ children }: { children: string }) {
  return <h3 className="-mb-1 not-first:mt-2 font-medium text-2xs text-muted uppercase tracking-wider">{children}</h3>
}

export function Hint({ children }: { children: ReactNode }) {
  return <p className="select-text text-2xs text-muted">{children}</p>
}

type SettingProps = {
  label: string
  /** Between the label and the control. */
  description?: string
  /** Under the control. */
  hint?: ReactNode
  /** Draws the control, which takes the given id. */
  children(id: string): ReactNode
}

/**
 * Description and hint are skipped when falsy, so a caller can pass a condition that yields false.
 */
export function Setting({ label, description, hint, children }: SettingProps) {
  // useId gives each instance its own id, so the same setting can be drawn twice without a label
  // pointing at the wrong control.
  const id = useId()
  return (
    <div className="flex min-w-0 flex-col gap-1">
      <div>
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {description && <Hint>{description}</Hint>}
      </div>
      {children(id)}
      {hint && <Hint>{hint}</Hint>}
    </div>
  )
}
