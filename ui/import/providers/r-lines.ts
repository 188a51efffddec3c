/** Generated code whose lines depend on the query: an empty or absent line is left out. */
import { rComment, rName } from '@/core/r/code'

type Line = string | undefined

export const codeLines = (...lines: Line[]): string => lines.filter(Boolean).join('\n')

/** Steps of httr2's pipelines. Of two long ids, R would make one number. */
export const SHOW_REFUSAL = 'req_error(body = tervik_refusal)'
export const READ_RECORDS = 'resp_body_json(check_type = FALSE, simplifyVector = TRUE, bigint_as_char = TRUE)'

/** With a remark, that stands behind the argument's comma. */
export type Argument = Line | [code: string, remark: string]

function argumentLines(indent: string, inputs: Argument[]): string {
  const lines = inputs.filter(Boolean).map((input, index, all) => {
    const [code, remark] = Array.isArray(input) ? input : [input]
    return `${indent}${code}${index < all.length - 1 ? ',' : ''}${remark ? `  # ${remark}` : ''}`
  })
  return lines.join('\n')
}

/** The arguments of `req_url_query` inside a paging loop. */
export const queryArguments = (...inputs: Line[]): string => argumentLines('      ', inputs)

/** A call with one argument to a line. */
export const readerCall = (reader: string, ...inputs: Argument[]): string =>
  `${reader}(\n${argumentLines('  ', inputs)}\n)`

type Script = { packages?: string[]; comments: string[]; varName: string; value: string }

/** The packages, what it is about, and one assignment. */
export function importScript({ packages = [], comments, varName, value }: Script): string {
  const libraries = packages.map((name) => `library(${name})`).join('; ')
  return codeLines(libraries && `${libraries}\n`, ...comments.map(rComment), `${rName(varName)} <- ${value}`)
}
