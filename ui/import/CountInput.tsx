import { useState } from 'react'
import { Input } from '@/core/components/fields'

/** A whole number of 0 or more. What is typed stays until the field is left, so that it can be emptied. */
export function CountInput({ value, onChange }: { value: number; onChange(count: number): void }) {
  const [typed, setTyped] = useState<string | null>(null)
  return (
    <Input
      type="number"
      min={0}
      value={typed ?? value}
      onBlur={() => setTyped(null)}
      onChange={({ target }) => {
        setTyped(target.value)
        onChange(Math.max(0, Number.parseInt(target.value, 10) || 0))
      }}
    />
  )
}
