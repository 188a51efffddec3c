import { useState } from 'react'
import { Input } from '@/core/components/fields'

/** Generated code writes a count as an R integer. */
const LARGEST = 2 ** 31 - 1

/** A box for a whole number of at least 1, which is also what an empty box means. */
export function CountInput({ value, onChange }: { value: number; onChange(value: number): void }) {
  // Shown while the user types, or the box could never be emptied.
  const [typed, setTyped] = useState<string | null>(null)
  return (
    <Input
      type="number"
      min={1}
      className="w-28 tabular-nums"
      value={typed ?? value}
      onChange={({ target }) => {
        setTyped(target.value)
        onChange(Math.min(Math.max(Math.floor(Number(target.value)) || 1, 1), LARGEST))
      }}
      onBlur={() => setTyped(null)}
    />
  )
}
