import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../components/cn'
import type { Bound } from './bind'

/** A button that stays marked. Its `title` is also its name, unless it is disabled: then the title says why. */
export function OptionButton({ selected, className, ...props }: ComponentProps<'button'> & { selected: boolean }) {
  return (
    <button
      type="button"
      aria-pressed={selected}
      aria-label={props.disabled ? undefined : props.title}
      className={cn(
        'flex min-h-7 min-w-7 flex-col items-center justify-center whitespace-nowrap rounded-md border px-1',
        'transition-colors disabled:opacity-50',
        selected ? 'border-accent bg-pick text-accent' : 'text-soft enabled:active:bg-press enabled:hover:bg-hover',
        className,
      )}
      {...props}
    />
  )
}

export type Option<Value> = { value: Value; label: ReactNode; title?: string; disabled?: boolean }

type ButtonGroupProps<Value> = Bound<Value> & {
  options: readonly Option<Value>[]
  /** How many buttons stand in a row; all of them unless given. */
  columns?: number
  className?: string
  buttonClassName?: string
}

/** One choice out of buttons of equal width. A value that no option has marks none. */
export function ButtonGroup<Value extends string | number>(props: ButtonGroupProps<Value>) {
  const { options, value, onChange, columns = options.length, className = 'w-full', buttonClassName } = props
  return (
    <div className={cn('grid gap-1', className)} style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}>
      {options.map((option) => (
        <OptionButton
          key={option.value}
          title={option.title}
          disabled={option.disabled}
          selected={option.value === value}
          className={buttonClassName}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </OptionButton>
      ))}
    </div>
  )
}
