/** Computing in another CRS: the inputs go there, and the result comes back into that of the first. */
import { call } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import { CALC_CRS_CHOICES } from '../calc-crs'
import type { ToolField, ToolValues } from '../model'
import { text, when } from './fields'
import { isBareNumber } from './r-text'

export const CALC_CRS_FIELD: ToolField = {
  id: 'calccrs',
  label: 'Calculation CRS',
  type: 'select',
  options: [
    { value: '', label: 'Default (from Settings)' },
    { value: 'native', label: 'Layer CRS (no transform)' },
    ...CALC_CRS_CHOICES,
    { value: 'custom', label: 'Custom EPSG…' },
  ],
}

export const CALC_CRS_CUSTOM_FIELD = when(
  'calccrs',
  'custom',
  text('calccrs_custom', 'Custom calculation CRS (EPSG code or CRS string)', 'e.g. 32610'),
)

type CalcCrsMode = { kind: 'none' } | { kind: 'auto' } | { kind: 'epsg'; expr: string }

export function resolveCalcCrs({ calccrs = '', calccrs_custom: custom = '' }: ToolValues): CalcCrsMode {
  const choice =
    (calccrs === 'custom' ? custom.trim() : calccrs || useSpatialSettingsStore.getState().calcCrs) || 'auto'
  if (choice === 'native') return { kind: 'none' }
  return choice === 'auto' ? { kind: 'auto' } : { kind: 'epsg', expr: isBareNumber(choice) ? choice : rStr(choice) }
}

/** Where a tool computes: distances hold in some CRS only, but shapes can be laid over one another in any. */
type Place = 'tervik_in_calc_crs' | 'tervik_in_plane'

/** `sources` is one input or two; `operation` gets them as they are in the calculation CRS. */
export function withCalcCrs(
  values: ToolValues,
  place: Place,
  sources: readonly string[],
  operation: (...inputs: string[]) => string,
  more?: string,
): string {
  const mode = resolveCalcCrs(values)
  if (mode.kind === 'none') return operation(...sources)
  const names = sources.length === 1 ? ['x'] : ['a', 'b']
  const inside = `operation = \\(${names.join(', ')}) ${operation(...names)}`
  return call(place, ...sources, inside, mode.kind === 'epsg' && `crs = ${mode.expr}`, more)
}
