/** As the `ref` of a list's current row: scrolls it into sight. */
export const reveal = (row: HTMLElement | null) => void row?.scrollIntoView({ block: 'nearest' })
