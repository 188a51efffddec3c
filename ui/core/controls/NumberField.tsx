import { useState } from 'react'
import { Field, Input } from '../components/fields'

type NumberFieldProps = { label: string; value: number | undefined; step?: number; onChange(value: number): void }

/** Reports every text that reads as a number; an emptied entry reads as 0. */
export function NumberField({ label, value, step = 1, onChange }: NumberFieldProps) {
  // Shown in place of the value while the user types, or "-" and "" could never stand there.
  const [typed, setTyped] = useState<string | null>(null)
  return (
    <Field label={label}>
      <Input
        type="number"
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
