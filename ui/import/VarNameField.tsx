/*
 * Draws the labelled box for a variable name and reports plain text instead of the event; the
 * other props, `ref` included, go to the input.
 */
import type { Ref } from 'react'
import { Field, Input } from '@/core/components/fields'

type VarNameFieldProps = {
  value: string
  placeholder?: string
  ref?: Ref<HTMLInputElement>
  onChange(name: string): void
}

export function VarNameField({ onChange, ...input }: VarNameFieldProps) {
  return (
    <Field stacked label="Variable name">
      <Input className="font-mono" onChange={(event) => onChange(event.target.value)} {...input} />
    </Field>
  )
}
