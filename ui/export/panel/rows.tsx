/** The kinds of rows that the panel's sections are listed in. Each binds one control to fields of the annotations. */
import { Fragment, type ReactNode } from 'react'
import { Field, Input, Options, Select } from '@/core/components/fields'
import type { Option } from '@/core/controls/ButtonGroup'
import { ColorField } from '@/core/controls/ColorField'
import { ToggleRow } from '@/core/controls/ToggleRow'
import {
  FONT_FAMILIES,
  type Justification,
  type MapAnnotations,
  type MarginKind,
  type PlacedItem,
} from '../annotations'
import { SIDES } from '../margins'
import { Choices, capitalized, MarginControl, type NumberRule, NumericField, PositionControl } from './controls'

/**
 * What a row works on: `a` holds the current values, and `patch` takes just the fields that
 * change, so a row that ties two fields together can send both in one call.
 */
export type Form = {
  a: MapAnnotations
  patch(fields: Partial<MapAnnotations>): void
  /** Another one at each opening of the dialog. */
  panelId: string
}

/**
 * Rows are called as plain functions, not mounted as components. `when` calls them on some renders
 * and not on others, so a row must not use hooks itself; it may return a component that does.
 */
export type Row = (form: Form) => ReactNode

type Key = keyof MapAnnotations
/**
 * Maps each key to itself or to `never`, then reads out the union, so `KeyOf<boolean>` is the keys
 * whose field is a boolean. A field typed as a union of literals counts as a string.
 */
type KeyOf<Value> = { [K in Key]: MapAnnotations[K] extends Value ? K : never }[Key]

const bound = <K extends Key>({ a, patch }: Form, key: K) => ({
  value: a[key],
  // `unknown` fits the callback of whichever control gets the pair, so the compiler does not check
  // the reported value against the field. The control must report the field's own type.
  onChange: (value: unknown) => patch({ [key]: value }),
})

/**
 * The index is a sound key because the list is fixed when the row is built. A hidden row still
 * holds its place, so its neighbours keep their state.
 */
export const rows =
  (...all: Row[]): Row =>
  (form) =>
    all.map((row, i) => <Fragment key={i}>{row(form)}</Fragment>)

/**
 * Gives `false` while hidden, which React draws as nothing. Hiding patches nothing, so the fields
 * keep their values for the next showing.
 */
export const when =
  (isShown: (a: MapAnnotations) => boolean, ...shown: Row[]): Row =>
  (form) =>
    isShown(form.a) && rows(...shown)(form)

export const rule: Row = () => <hr className="my-1" />

/** A check box, and the rows that are shown while it is on. */
export const toggle = (label: string, key: KeyOf<boolean>, ...shown: Row[]): Row =>
  rows(
    (form) => <ToggleRow label={label} {...bound(form, key)} />,
    when((a) => a[key], ...shown),
  )

/**
 * The id joins the opening's `panelId` and the field's key, so two colours in one panel do not
 * share an id.
 */
export const color =
  (label: string, key: KeyOf<string>): Row =>
  (form) => <ColorField id={`${form.panelId} ${key}`} label={label} {...bound(form, key)} />

export const number =
  (label: string, key: KeyOf<number>, entry: NumberRule & { unit?: string }): Row =>
  (form) => <NumericField label={label} {...entry} {...bound(form, key)} />

/**
 * Without a label the bare input is returned, and the placeholder alone tells what it is for.
 */
export const text =
  (placeholder: string, key: KeyOf<string>, label?: string): Row =>
  (form) => {
    const { value, onChange } = bound(form, key)
    const input = <Input placeholder={placeholder} value={value} onChange={({ target }) => onChange(target.value)} />
    return label ? <Field label={label}>{input}</Field> : input
  }

export const words = <Word extends string>(...values: readonly Word[]) =>
  values.map((value) => ({ value, label: capitalized(value) }))

/**
 * `NoInfer` leaves `K` to be settled by `key` alone; the options are then checked against that
 * field's values instead of widening the type.
 */
export const buttons =
  <K extends KeyOf<string>>(label: string, key: K, options: readonly Option<NoInfer<MapAnnotations[K]>>[]): Row =>
  (form) => <Choices label={label} options={options} {...bound(form, key)} />

export const corner =
  (key: 'northArrowExportPos' | 'scalebarGgplotPos'): Row =>
  (form) => <PositionControl corners {...bound(form, key)} />

export const FRAME_SIDES = words('inside', 'outside')

/**
 * Reads Top, Middle, Bottom, but the middle one stores "center", the value shared with the
 * horizontal choices.
 */
const UPRIGHT: Option<Justification>[] = [...words('top'), { value: 'center', label: 'Middle' }, ...words('bottom')]

/** The position, the side of the frame and, along an edge, the justification. */
export function placement(item: PlacedItem): Row {
  // `as const` keeps the template types, so these index the annotations with checking: "scalebar"
  // gives `scalebarPosition`, `scalebarPositionIn` and `scalebarJustification`.
  const [position, inside, justification] = [`${item}Position`, `${item}PositionIn`, `${item}Justification`] as const
  // A new position also resets the justification to "center", the one value that both Justify
  // lists offer. Otherwise "left", chosen along the top, would stay on a side edge where no button
  // shows it. A position that is none of the four edges has no Justify row.
  return rows(
    ({ a, patch }) => (
      <PositionControl
        value={a[position]}
        onChange={(chosen) => patch({ [position]: chosen, [justification]: 'center' })}
      />
    ),
    ({ a, patch }) => (
      <Choices
        label="Frame"
        options={FRAME_SIDES}
        value={a[inside] ? 'inside' : 'outside'}
        onChange={(side) => patch({ [inside]: side === 'inside' })}
      />
    ),
    when(
      (a) => a[position] === 'top' || a[position] === 'bottom',
      buttons('Justify', justification, words('left', 'center', 'right')),
    ),
    when((a) => a[position] === 'left' || a[position] === 'right', buttons('Justify', justification, UPRIGHT)),
  )
}

export const fontFamily: Row = ({ a, patch }) => (
  <Field label="Font family">
    <Select value={a.fontFamily} onChange={({ target }) => patch({ fontFamily: target.value })}>
      <Options of={FONT_FAMILIES} />
    </Select>
  </Field>
)

/**
 * Gathers four flat fields into one value and writes all four back in one patch, even if one side
 * changed. For "outer" the side `Top` becomes `outerMarginTop`, so the names in `SIDES` must match
 * the field names.
 */
export const margins =
  (label: string, kind: MarginKind): Row =>
  ({ a, patch }) => (
    <MarginControl
      label={label}
      value={{
        Top: a[`${kind}MarginTop`],
        Right: a[`${kind}MarginRight`],
        Bottom: a[`${kind}MarginBottom`],
        Left: a[`${kind}MarginLeft`],
      }}
      onChange={(sides) => patch(Object.fromEntries(SIDES.map((side) => [`${kind}Margin${side}`, sides[side]])))}
    />
  )

/**
 * The colour field doubles as the switch. Turning it on stores white, which brings up the colour
 * row; turning it off drops the chosen colour, so the next turn starts from white again.
 */
export const outerBackground: Row = rows(
  ({ a, patch }) => (
    <ToggleRow
      label="Custom outer bg"
      value={a.outerBgColor !== ''}
      onChange={(on) => patch({ outerBgColor: on ? '#ffffff' : '' })}
    />
  ),
  when((a) => a.outerBgColor !== '', color('Outer bg', 'outerBgColor')),
)
