/*
 * Shows a bound boolean as a checkbox; pressing the label text toggles it too.
 */
import { Checkbox } from '../components/fields'
import type { Bound } from './bind'

export function ToggleRow({ label, value, onChange }: Bound<boolean> & { label: string }) {
  return (
    <Checkbox checked={value} onChange={onChange} className="h-6 self-start">
      {label}
    </Checkbox>
  )
}
