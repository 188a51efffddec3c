/**
 * Gives the text an editor opens with, empty for missing or null-like cells.
 */
const NULL_LIKE = new Set(['NA', 'NULL', 'NaN', ''])

const isNullLikeCell = (cell: string | null | undefined) => NULL_LIKE.has(cell ?? '')

export const editInitialValue = (cell: string | undefined) => (cell === undefined || isNullLikeCell(cell) ? '' : cell)
