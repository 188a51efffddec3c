import { clamp } from '../clamp'

const UI_SCALE_MIN = 0.5
const UI_SCALE_MAX = 2
const UI_SCALE_STEP = 0.1

/** The scale one step up (1) or down (-1). Rounded, or ten steps of 0.1 would not make 1. */
export function stepUiScale(scale: number, direction: 1 | -1): number {
  const next = Math.round((scale + direction * UI_SCALE_STEP) * 100) / 100
  return clamp(next, UI_SCALE_MIN, UI_SCALE_MAX)
}

export function readUiScale(stored: unknown): number {
  const scale = Number(stored)
  return scale >= UI_SCALE_MIN && scale <= UI_SCALE_MAX ? scale : 1
}
