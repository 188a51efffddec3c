/** The controls of forms and bars, 28 pixels high. */
import { Check, ChevronsUpDown, Minus } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { cn } from './cn'

export const FIELD_SURFACE = `h-7 w-full min-w-0 rounded-md border bg-canvas px-2 text-fg text-xs outline-none
  transition-colors hover:border-muted/50 focus:border-accent disabled:pointer-events-none disabled:opacity-50
  aria-invalid:border-error`

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input spellCheck={false} autoComplete="off" className={cn(FIELD_SURFACE, className)} {...props} />
}

/** `className` shapes the whole control; the children are its options. */
export function Select({ className, ...props }: ComponentProps<'select'>) {
  return (
    <span className={cn('relative flex min-w-0 items-center', className)}>
      <select className={cn(FIELD_SURFACE, 'appearance-none truncate pr-7')} {...props} />
      <ChevronsUpDown className="pointer-events-none absolute right-2 size-3 text-muted" />
    </span>
  )
}

/** The entries of a `Select`. */
export function Options({ of }: { of: readonly { value: string; label: ReactNode }[] }) {
  return of.map(({ value, label }) => (
    <option key={value} value={value}>
      {label}
    </option>
  ))
}

type ToggleProps = Omit<ComponentProps<'input'>, 'onChange' | 'type' | 'checked'> & {
  checked: boolean
  onChange(checked: boolean): void
}

/** The children are its label; without any, give it an `aria-label`. `mixed` is for a partly checked group. */
export function Checkbox({
  onChange,
  mixed = false,
  className,
  children,
  ...props
}: ToggleProps & { mixed?: boolean }) {
  return (
    <label className={cn('inline-flex min-w-0 items-center gap-2 text-xs has-disabled:opacity-50', className)}>
      <span className="relative grid flex-none place-items-center">
        <input
          type="checkbox"
          ref={(input) => {
            if (input) input.indeterminate = mixed
          }}
          className="peer size-3.5 appearance-none rounded-sm border border-muted/70 bg-canvas outline-offset-1 checked:border-accent checked:bg-accent"
          onChange={(event) => onChange(event.target.checked)}
          {...props}
        />
        <Check className="pointer-events-none invisible absolute size-3 stroke-3 text-on-accent peer-checked:visible" />
        {mixed && <Minus className="pointer-events-none absolute size-3 stroke-3 text-accent" />}
      </span>
      {children}
    </label>
  )
}

export function Switch({ onChange, className, ...props }: Omit<ToggleProps, 'children'>) {
  return (
    <input
      type="checkbox"
      role="switch"
      aria-checked={props.checked}
      className={cn(
        'relative h-4 w-7 flex-none appearance-none rounded-full bg-fg/20 outline-offset-1 transition-colors',
        'before:absolute before:top-0.5 before:left-0.5 before:size-3 before:rounded-full before:bg-white',
        'before:transition-transform checked:bg-accent checked:before:translate-x-3 disabled:opacity-50',
        className,
      )}
      onChange={(event) => onChange(event.target.checked)}
      {...props}
    />
  )
}

type FieldProps = {
  label: ReactNode
  /** The label above its control instead of in a column beside it. */
  stacked?: boolean
  /** For several controls under one label: a press on the label then presses none of them. */
  group?: boolean
  className?: string
  children: ReactNode
}

/** A labelled row of a form: labels stand in one column, `--label-width` wide, controls in the next. */
export function Field({ label, stacked, group, className, children }: FieldProps) {
  const labelId = useId()
  const Row = group ? 'div' : 'label'
  return (
    <Row
      {...(group && { role: 'group', 'aria-labelledby': labelId })}
      className={cn('flex min-w-0 text-xs', stacked ? 'flex-col gap-1' : 'min-h-6 items-center gap-3', className)}
    >
      <span id={labelId} className={cn('flex-none text-muted', !stacked && 'w-[var(--label-width,7rem)]')}>
        {label}
      </span>
      <span className="flex min-w-0 flex-1 items-center gap-2 [&>span:has(select)]:flex-1">{children}</span>
    </Row>
  )
}

type SegmentedControlProps<Value> = {
  label: string
  options: readonly { value: Value; label: ReactNode; title?: string; disabled?: boolean }[]
  /** A value that no option has marks none. */
  value: Value | null
  onChange(value: Value): void
  className?: string
}

/** One choice out of a few, all in sight. */
export function SegmentedControl<Value extends string | number>(props: SegmentedControlProps<Value>) {
  const { label, options, value, onChange, className } = props
  return (
    <fieldset aria-label={label} className={cn('flex min-w-0 rounded-md border bg-canvas p-0.5', className)}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          title={option.title}
          disabled={option.disabled}
          onClick={() => onChange(option.value)}
          className="flex h-5.5 flex-auto items-center justify-center gap-1.5 whitespace-nowrap rounded px-2 font-medium text-muted text-xs transition-colors hover:text-fg disabled:pointer-events-none disabled:opacity-50 aria-pressed:bg-press aria-pressed:text-fg"
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}

/** A failure beside its cause. */
export function ErrorLine({ className, children, ...props }: ComponentProps<'p'>) {
  if (!children) return null
  return (
    <p role="alert" className={cn('wrap-anywhere select-text text-error text-xs', className)} {...props}>
      {children}
    </p>
  )
}
