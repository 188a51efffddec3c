import { Fragment, useId } from 'react'
import { cn } from './cn'
import { Field } from './fields'

type Props<Value extends string> = {
  label: string
  /** The choices; a dot stands between groups. */
  groups: readonly (readonly Value[])[]
  /** The text of each choice, where it isn't the value itself. */
  labels?: Record<Value, string>
  value: Value
  onChange(value: NoInfer<Value>): void
  vertical?: boolean
  autoFocus?: boolean
}

export function RadioGroup<Value extends string>({
  label,
  groups,
  labels,
  value,
  onChange,
  vertical,
  autoFocus,
}: Props<Value>) {
  const name = useId()
  return (
    <Field label={label} stacked group>
      <span className={cn('flex gap-x-3.5', vertical ? 'flex-col' : 'flex-wrap items-center')}>
        {groups.map((choices, index) => (
          <Fragment key={index}>
            {index > 0 && <span className="text-muted">·</span>}
            {choices.map((choice) => (
              <label key={choice} className="flex h-6 items-center gap-1.5">
                <input
                  type="radio"
                  name={name}
                  className="size-3.5 outline-offset-1"
                  checked={choice === value}
                  // biome-ignore lint/a11y/noAutofocus: a dialog starts on its only control, where Enter confirms
                  autoFocus={autoFocus && choice === value}
                  onChange={() => onChange(choice)}
                />
                {labels?.[choice] ?? choice}
              </label>
            ))}
          </Fragment>
        ))}
      </span>
    </Field>
  )
}
