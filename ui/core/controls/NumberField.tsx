import { type ComponentProps, useState } from 'react'
import { cn } from '../components/cn'
import { Field, Input } from '../components/fields'

type NumberInputProps = Omit<ComponentProps<'input'>, 'value' | 'onChange'> & {
  value: number | undefined
  onChange(value: number): void
}

/** Reports every text that reads as a number; an emptied entry reads as 0. */
export function NumberInput({ value, onChange, className, ...props }: NumberInputProps) {
  // Shown in place of the value while the user types, or "-" and "" could never stand there.
  const [typed, setTyped] = useState<string | null>(null)
  return (
    <Input
      type="number"
      value={typed ?? value ?? ''}
      className={cn('tabular-nums', className)}
      onChange={({ target }) => {
        setTyped(target.value)
        if (!target.validity.badInput) onChange(Number(target.value))
      }}
      onBlur={() => setTyped(null)}
      {...props}
    />
  )
}

export function NumberField({ label, stacked, ...input }: NumberInputProps & { label: string; stacked?: boolean }) {
  return (
    <Field label={label} stacked={stacked}>
      <NumberInput {...input} />
    </Field>
  )
}
