/** Generated code whose lines depend on the query: an empty or absent line is left out. */
import { argumentLines } from '@/core/r/calls'
import { rComment, rName } from '@/core/r/code'

type Line = string | undefined

export const codeLines = (...lines: Line[]): string => lines.filter(Boolean).join('\n')

/** Steps of httr2's pipelines. Of two long ids, R would make one number. */
export const SHOW_REFUSAL = 'req_error(body = tervik_refusal)'
export const READ_RECORDS = 'resp_body_json(check_type = FALSE, simplifyVector = TRUE, bigint_as_char = TRUE)'

/** The arguments of `req_url_query` inside a paging loop. */
export const queryArguments = (...inputs: Line[]): string => argumentLines('      ', inputs)

type Script = { packages?: string[]; comments: string[]; varName: string; value: string }

/** The packages, what it is about, and one assignment. */
export function importScript({ packages = [], comments, varName, value }: Script): string {
  const libraries = packages.map((name) => `library(${name})`).join('; ')
  return codeLines(libraries && `${libraries}\n`, ...comments.map(rComment), `${rName(varName)} <- ${value}`)
}
