/** As a pattern: a decimal number as people and R write it, without a sign. */
export const DECIMAL = String.raw`(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?`

const SIGNED = new RegExp(`^[+-]?${DECIMAL}$`, 'i')

/** Unlike `Number`, this takes neither blanks nor 0x10. */
export const isDecimal = (text: string): boolean => SIGNED.test(text)
