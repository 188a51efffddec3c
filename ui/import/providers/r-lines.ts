/** Generated code whose lines depend on the query: an empty or absent line is left out. */

type Line = string | undefined

export const codeLines = (...lines: Line[]): string => lines.filter(Boolean).join('\n')

const argumentLines = (indent: string, inputs: Line[]) => indent + inputs.filter(Boolean).join(`,\n${indent}`)

/** The arguments of `req_url_query` inside a paging loop. */
export const queryArguments = (...inputs: Line[]): string => argumentLines('      ', inputs)

/** A call with one argument to a line. */
export const readerCall = (reader: string, ...inputs: Line[]): string => `${reader}(\n${argumentLines('  ', inputs)}\n)`
