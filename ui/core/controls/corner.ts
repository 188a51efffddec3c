/**
 * One of four corners, and the two offsets stored with it.
 */
export type Corner = 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'

export type CornerPlacement = { position: Corner; offsetX: number; offsetY: number }
