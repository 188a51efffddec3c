/**
 * While a colour is typed, the layer's record holds its beginning ("#1a"), and the renderer would refuse the whole
 * layer. What is drawn keeps the last complete colour meanwhile, or the default.
 */
import { isCompleteColor } from '@/core/controls/colors'
import type { LabelSettings, LayerSymbology } from '@/layers/styles'
import type { SpatialLayer } from '@/layers/types'
import { DEFAULT_LABEL_SETTINGS } from './labels'
import { getEffectiveSym } from './symbology'

const lastComplete = new Map<string, string>()

function drawnColor(layer: SpatialLayer, role: string, stored: string, fallback: string): string {
  const key = `${layer.id} ${role}`
  if (isCompleteColor(stored)) lastComplete.set(key, stored)
  return lastComplete.get(key) ?? fallback
}

export function drawnSymbology(layer: SpatialLayer): LayerSymbology {
  const sym = getEffectiveSym(layer)
  const defaults = getEffectiveSym({ ...layer, symbology: undefined })
  const color = (role: 'fillColor' | 'borderColor' | 'haloColor') => drawnColor(layer, role, sym[role], defaults[role])
  return { ...sym, fillColor: color('fillColor'), borderColor: color('borderColor'), haloColor: color('haloColor') }
}

export function drawnLabels(layer: SpatialLayer): LabelSettings | null {
  const labels = layer.labelSettings
  if (!labels) return null
  const color = (role: 'color' | 'haloColor') =>
    drawnColor(layer, `label ${role}`, labels[role], DEFAULT_LABEL_SETTINGS[role])
  return { ...labels, color: color('color'), haloColor: color('haloColor') }
}
