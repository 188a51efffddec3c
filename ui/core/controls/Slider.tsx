/*
 * Draws a labelled range input with its value and unit written beside it, and a variant that shows
 * a fraction as a percentage.
 */
import './controls.css'
import type { CSSProperties } from 'react'
import { Field } from '../components/fields'
import type { Bound } from './bind'

type SliderProps = Bound<number> & { label: string; min: number; max: number; step?: number; unit?: string }

export function Slider({ label, value, min, max, step = 1, unit = '', onChange }: SliderProps) {
  // The share of the track below the value, handed to the stylesheet: 30 between 0 and 120 gives
  // 25%. `min` and `max` must differ, or this divides by zero.
  const style: CSSProperties & { '--filled': string } = { '--filled': `${(100 * (value - min)) / (max - min)}%` }
  return (
    <Field label={label} className="whitespace-nowrap">
      <input
        type="range"
        aria-label={label}
        aria-valuetext={`${value}${unit}`}
        min={min}
        max={max}
        step={step}
        value={value}
        style={style}
        className="slider h-6 w-0 flex-1"
        onChange={({ target }) => onChange(target.valueAsNumber)}
      />
      <span className="w-11 flex-none text-right text-soft tabular-nums">
        {value}
        {unit}
      </span>
    </Field>
  )
}

/** For a fraction from 0 to 1. */
export function PercentSlider({ label, value, onChange }: Bound<number> & { label: string }) {
  // Turns 35 back into 0.35. The other way needs rounding, since 0.29 * 100 is 28.999999999999996.
  const report = (percent: number) => onChange(percent / 100)
  return <Slider label={label} min={0} max={100} step={5} unit="%" value={Math.round(value * 100)} onChange={report} />
}
