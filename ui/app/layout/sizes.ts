import { create } from 'zustand'
import { clamp } from '@/core/clamp'

export type SidePanelId = 'plot' | 'spatial' | 'ai'
export type Limits = readonly [min: number, max: number]

/** Shares are per cent of a column's height, the rest are widths in pixels. */
export type LayoutSizes = Record<SidePanelId | 'help' | 'editorShare' | 'helpShare', number>

const DEFAULT_SIZES: LayoutSizes = { editorShare: 60, helpShare: 40, help: 420, plot: 360, spatial: 460, ai: 360 }

export const EDITOR_SHARE_LIMITS: Limits = [20, 80]
export const HELP_SHARE_LIMITS: Limits = [15, 70]
export const HELP_WIDTH_LIMITS: Limits = [300, 900]

export const MIN_WIDTH: Record<SidePanelId, number> = { plot: 240, spatial: 300, ai: 280 }
const MAX_WIDTH = 700
const ROOM_LEFT_OF_MAP = 380

const LEFT_WIDTH = 260
const CENTRE_WIDTH = 340

/**
 * The least that the left and the centre column get, and what is then left to the right one. Where a large UI scale
 * meets a narrow window, names are cut rather than code.
 */
export function columnRoom(windowWidth: number, uiScale: number, hasLeftColumn: boolean) {
  const left = hasLeftColumn ? LEFT_WIDTH * Math.min(uiScale, 1) : 0
  const centre = Math.min(CENTRE_WIDTH * uiScale, windowWidth * 0.4)
  return { left, centre, right: windowWidth - left - centre }
}

/** The width below which side panels can't stand side by side, each after its divider. */
export const rowWidth = (panels: SidePanelId[]) => panels.reduce((width, id) => width + MIN_WIDTH[id] + 1, 0)

/** The minimum wins where the two limits cross. */
export const within = ([min, max]: Limits, size: number) => clamp(size, min, max)

/** How wide a side panel may be while it stands beside the editor. */
export function sidePanelLimits(id: SidePanelId, windowWidth: number): Limits {
  if (id !== 'spatial') return [MIN_WIDTH[id], MAX_WIDTH]
  const room = Math.min(Math.round((windowWidth * 2) / 3), windowWidth - ROOM_LEFT_OF_MAP)
  return [MIN_WIDTH.spatial, Math.max(MIN_WIDTH.spatial, room)]
}

/** How wide a side panel may be below the help, where the last panel takes what is left. */
export function helpModeLimits(id: SidePanelId, last: SidePanelId, helpWidth: number): Limits {
  return [MIN_WIDTH[id], Math.max(MIN_WIDTH[id], helpWidth - MIN_WIDTH[last])]
}

/** The sizes last for the life of the page, also while their panel is closed. */
export const useLayoutSizes = create<LayoutSizes>(() => DEFAULT_SIZES)
