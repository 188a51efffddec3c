/** Values and calls as generated R code writes them. Items and arguments are R code already. */
import { rStr } from './code'

export const rBool = (value: boolean) => (value ? 'TRUE' : 'FALSE')

export const rVector = (items: readonly (string | number)[]) => `c(${items.join(', ')})`

export const rStrings = (texts: readonly string[]) => rVector(texts.map(rStr))

/** A call on one line, without those of its arguments that are empty or false. */
export const call = (name: string, ...args: (string | false | undefined)[]) =>
  `${name}(${args.filter(Boolean).join(', ')})`
