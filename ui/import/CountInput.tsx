import { clamp } from '@/core/clamp'
import { NumberInput } from '@/core/controls/NumberField'

/** Generated code writes a count as an R integer. */
const LARGEST = 2 ** 31 - 1

type CountInputProps = { value: number; min?: number; className?: string; onChange(count: number): void }

/** A box for a whole number of at least `min`, which is also what an empty box means. */
export function CountInput({ min = 0, onChange, ...props }: CountInputProps) {
  const report = (typed: number) => onChange(clamp(Math.floor(typed), min, LARGEST))
  return <NumberInput min={min} onChange={report} {...props} />
}
