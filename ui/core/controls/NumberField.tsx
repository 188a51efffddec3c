import { useState } from 'react'
import { Field, Input } from '../components/fields'

type NumberFieldProps = {
  label: string
  value: number | undefined
  min?: number
  step?: number
  stacked?: boolean
  onChange(value: number): void
}

/** Reports every text that reads as a number; an emptied entry reads as 0. */
export function NumberField({ label, value, min, step = 1, stacked, onChange }: NumberFieldProps) {
  // Shown in place of the value while the user types, or "-" and "" could never stand there.
  const [typed, setTyped] = useState<string | null>(null)
  return (
    <Field label={label} stacked={stacked}>
      <Input
        type="number"
        min={min}
        step={step}
        value={typed ?? value ?? ''}
        className="tabular-nums"
        onChange={({ target }) => {
          setTyped(target.value)
          if (!target.validity.badInput) onChange(Number(target.value))
        }}
        onBlur={() => setTyped(null)}
      />
    </Field>
  )
}
