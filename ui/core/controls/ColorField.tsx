import './controls.css'
import { type ReactNode, useState } from 'react'
import { HexColorPicker } from 'react-colorful'
import { Field, Input } from '../components/fields'
import type { Bound } from './bind'
import { isCompleteColor } from './colors'
import { useUnfolded } from './use-unfolded'

const isColorSoFar = (text: string) => /^#[0-9a-f]{0,6}$/i.test(text)

type ColorFieldProps = Bound<string> & {
  id?: string
  label: string
  /** At the right end of the row. */
  children?: ReactNode
}

/** A swatch that unfolds a picker, and the colour as text. Every keystroke is reported, so "#1a" can be the value. */
export function ColorField({ id, label, value, onChange, children }: ColorFieldProps) {
  const [isPicking, togglePicker] = useUnfolded('picker', id)
  // Swatch and picker stay at the last complete colour meanwhile.
  const [color, setColor] = useState('#000000')
  if (isCompleteColor(value) && value !== color) setColor(value)

  return (
    <>
      <Field label={label} group>
        <span className="relative flex flex-1 items-center">
          <button
            type="button"
            title="Pick color"
            aria-expanded={isPicking}
            className="absolute inset-ring inset-ring-fg/20 left-1 size-5 rounded outline-offset-1"
            style={{ background: color }}
            onClick={togglePicker}
          />
          <Input
            aria-label={label}
            value={value}
            maxLength={7}
            className="pl-8 font-mono"
            onChange={({ target }) => isColorSoFar(target.value) && onChange(target.value)}
          />
        </span>
        {children}
      </Field>
      {isPicking && <HexColorPicker className="color-picker mb-1 ml-31" color={color} onChange={onChange} />}
    </>
  )
}
