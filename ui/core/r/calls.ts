/** Values and calls as generated R code writes them. Items and arguments are R code already. */
import { rStr } from './code'

export const rBool = (value: boolean) => (value ? 'TRUE' : 'FALSE')

export const rVector = (items: readonly (string | number)[]) => `c(${items.join(', ')})`

export const rStrings = (texts: readonly string[]) => rVector(texts.map(rStr))

/** An argument that takes one text or several; nothing when there is none. */
export function textsArgument(name: string, texts: readonly string[]): string | undefined {
  const [first, ...more] = texts
  return first && `${name} = ${more.length > 0 ? rStrings(texts) : rStr(first)}`
}

/** A call on one line, without those of its arguments that are empty or false. */
export const call = (name: string, ...args: (string | false | undefined)[]) =>
  `${name}(${args.filter(Boolean).join(', ')})`

/** With a remark, that stands behind the argument's comma. One that is empty or false is left out. */
export type Argument = string | false | undefined | [code: string, remark: string]

export function argumentLines(indent: string, args: readonly Argument[]): string {
  const lines = args.filter(Boolean).map((argument, index, all) => {
    const [code, remark] = Array.isArray(argument) ? argument : [argument]
    return `${indent}${code}${index < all.length - 1 ? ',' : ''}${remark ? `  # ${remark}` : ''}`
  })
  return lines.join('\n')
}

/** A call with one argument to a line. */
export const tallCall = (name: string, ...args: Argument[]) => `${name}(\n${argumentLines('  ', args)}\n)`
