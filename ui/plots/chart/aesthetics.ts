/** The slots on which variables are dropped. */
import type { VarType } from './var-types'

/** These go into `aes()`, in this order. */
export const MAPPED_SLOTS = ['x', 'y', 'colour', 'fill', 'size', 'shape', 'alpha', 'group'] as const
export const AES_SLOTS = [...MAPPED_SLOTS, 'facetRow', 'facetCol'] as const
export type AesSlot = (typeof AES_SLOTS)[number]

/** A column's name for each slot; empty while it isn't mapped. */
export type ChartAes = Record<AesSlot, string>

export const DEFAULT_AES: Readonly<ChartAes> = {
  x: '',
  y: '',
  colour: '',
  fill: '',
  size: '',
  shape: '',
  alpha: '',
  group: '',
  facetRow: '',
  facetCol: '',
}

export const AES_LABELS: Record<AesSlot, string> = {
  x: 'X Axis',
  y: 'Y Axis',
  colour: 'Colour',
  fill: 'Fill',
  size: 'Size',
  shape: 'Shape',
  alpha: 'Alpha',
  group: 'Group',
  facetRow: 'Facet Row',
  facetCol: 'Facet Col',
}

type Hint = 'any type' | 'numeric' | 'categorical'

export const AES_HINT: Record<AesSlot, Hint> = {
  x: 'any type',
  y: 'numeric',
  colour: 'any type',
  fill: 'any type',
  size: 'numeric',
  shape: 'categorical',
  alpha: 'numeric',
  group: 'any type',
  facetRow: 'categorical',
  facetCol: 'categorical',
}

const AES_ALLOWED: Record<Hint, readonly VarType[] | null> = {
  'any type': null,
  numeric: ['num', 'int'],
  categorical: ['chr', 'fct', 'lgl'],
}

export const isCompatible = (slot: AesSlot, type: VarType) => AES_ALLOWED[AES_HINT[slot]]?.includes(type) ?? true

const CLICK_ORDER = ['x', 'y', 'colour', 'fill', 'size'] as const

/** Where a clicked variable goes, whatever its type. */
export const firstEmptySlot = (aes: ChartAes) => CLICK_ORDER.find((slot) => aes[slot] === '')
