/*
 * Edits a chart's theme: the base theme, legend position, label angles, panel grid and font size.
 * The state belongs to the parent; each control gets its value and change handler from one
 * binding, and a change hands up a whole theme. The only state kept here is whether each package's
 * group of themes is unfolded.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { clamp } from '@/core/clamp'
import { cn } from '@/core/components/cn'
import { Field } from '@/core/components/fields'
import { ButtonGroup, type Option, OptionButton } from '@/core/controls/ButtonGroup'
import { type Bound, fieldsOf } from '@/core/controls/bind'
import { NumberInput } from '@/core/controls/NumberField'
import { Section } from '@/core/controls/Section'
import type { Angle, ChartTheme } from './model'
import { DARK_PANEL_THEMES, THEME_PACKAGES, type ThemeEntry, type ThemePackage } from './themes'

const LEGEND_POSITIONS: readonly Option<ChartTheme['legendPosition']>[] = [
  { value: 'right', label: 'Right' },
  { value: 'left', label: 'Left' },
  { value: 'top', label: 'Top' },
  { value: 'bottom', label: 'Bottom' },
  { value: 'none', label: 'Hidden' },
]

/**
 * The angle goes into the chart's code as a number; 0 writes no setting at all, so the base
 * theme's own angle then holds.
 */
const ANGLES: readonly Option<Angle>[] = [
  { value: 0, label: '0°' },
  { value: 45, label: '45°' },
  { value: 90, label: '90°' },
]

/**
 * The code only ever takes lines away: "both" writes nothing, so a base theme that draws no grid
 * doesn't gain one here.
 */
const GRIDS: readonly Option<ChartTheme['panelGrid']>[] = [
  { value: 'both', label: 'Both' },
  { value: 'major', label: 'Major only' },
  { value: 'none', label: 'None' },
]

/**
 * In points. These limits serve both the input's own range and the clamping of what it reports.
 */
const FONT_SIZES = { min: 8, max: 18 }

export function ThemeTab({ value: theme, onChange }: Bound<ChartTheme>) {
  // Calling `field` with a key gives the `value` and `onChange` for that one setting, ready to be
  // spread into a control.
  const field = fieldsOf(theme, onChange)
  // Clamped here as well, so that the theme never takes a size out of range from this input: 30
  // becomes 18, and 4 becomes 8.
  const setFontSize = (size: number) =>
    onChange({ ...theme, baseFontSize: clamp(size, FONT_SIZES.min, FONT_SIZES.max) })
  return (
    <>
      <Section title="Base Theme">
        <div>
          {THEME_PACKAGES.map((group) => (
            <ThemeGroup key={group.name} {...group} {...field('base')} />
          ))}
        </div>
      </Section>
      <Section title="Legend Position">
        <ButtonGroup options={LEGEND_POSITIONS} {...field('legendPosition')} />
      </Section>
      <Section title="Axis Label Angle">
        <Field label="X-axis" group>
          <ButtonGroup options={ANGLES} {...field('xAngle')} />
        </Field>
        <Field label="Y-axis" group>
          <ButtonGroup options={ANGLES} {...field('yAngle')} />
        </Field>
      </Section>
      <Section title="Panel Grid">
        <ButtonGroup options={GRIDS} {...field('panelGrid')} />
      </Section>
      <Section title="Font Size">
        <Field label="Base font size">
          <NumberInput {...FONT_SIZES} className="w-16" value={theme.baseFontSize} onChange={setFontSize} />
          <span className="text-muted">pt</span>
        </Field>
      </Section>
    </>
  )
}

/**
 * Each group gets the same chosen id, whichever package it belongs to. A group without that theme
 * finds nothing and shows neither accent nor label, while the one that has it names it even when
 * folded.
 */
function ThemeGroup({ name, themes, value, onChange }: ThemePackage & Bound<string>) {
  // Read only on mounting, so a theme chosen from another package doesn't unfold its group when
  // the tab opens.
  const [isOpen, setOpen] = useState(name === 'ggplot2')
  const chosen = themes.find(({ id }) => id === value)
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-7 w-full items-center gap-1.5 rounded-md px-1 transition-colors hover:bg-hover"
        onClick={() => setOpen(!isOpen)}
      >
        <Chevron className="size-3.5 text-muted" />
        <span className={cn('mr-auto font-medium', chosen && 'text-accent')}>{name}</span>
        <span className="text-muted">{chosen?.label}</span>
      </button>
      {isOpen && (
        <div className="grid grid-cols-4 gap-1 pt-1 pb-2">
          {themes.map((entry) => (
            <ThemePreview key={entry.id} {...entry} selected={entry === chosen} onClick={() => onChange(entry.id)} />
          ))}
        </div>
      )}
    </>
  )
}

type ThemePreviewProps = ThemeEntry & { selected: boolean; onClick(): void }

/**
 * A miniature plot in the theme's own colours: background, panel with border, three grid lines and
 * five points. The points are path segments of no length, which show up as dots 4.4 wide because
 * of their round caps. What is left in `button`, the selection and the click, goes to the option
 * button.
 */
function ThemePreview({ id, label, bg, panel, border, grid, ...button }: ThemePreviewProps) {
  const dots = DARK_PANEL_THEMES.includes(id) ? '#88c0d0' : '#4493f8'
  return (
    <OptionButton title={label} className="gap-0.5 pt-1 pb-0.5" {...button}>
      <svg aria-hidden="true" viewBox="0 0 60 40" className="w-full rounded-sm">
        <rect width={60} height={40} fill={bg} />
        <rect x={8} y={4} width={46} height={30} fill={panel} stroke={border} />
        <path d="M8 13h46M8 21h46M8 29h46" stroke={grid} strokeWidth={0.5} />
        <path d="M15 27h0M24 19h0M33 23h0M42 14h0M50 10h0" stroke={dots} strokeWidth={4.4} strokeLinecap="round" />
      </svg>
      <span className="max-w-full truncate text-2xs">{label}</span>
    </OptionButton>
  )
}
