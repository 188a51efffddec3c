/*
 * Maps each R status to a label and a background class; the Record type makes leaving one out a
 * compile error.
 */
import type { RStatus } from '@/core/stores/session'

export const STATUS_LABEL: Record<RStatus, string> = {
  connecting: 'R connecting…',
  ready: 'R connected',
  error: 'R error',
}

export const STATUS_COLOR: Record<RStatus, string> = {
  connecting: 'bg-warning',
  ready: 'bg-success',
  error: 'bg-error',
}
