/** The three ways in which outside text may enter generated R code: as a string, a name or a comment. */

export const GLOBAL_ENV = '.GlobalEnv'

const RESERVED_WORDS = new Set(
  `if else repeat while function for in next break TRUE FALSE NULL Inf NaN
   NA NA_integer_ NA_real_ NA_complex_ NA_character_`.split(/\s+/),
)

const ESCAPES: Record<string, string> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' }

function quote(text: string, mark: string): string {
  const body = text.replace(/[\\"`\p{Cc}]/gu, (char) => {
    if (char === '\\' || char === mark) return `\\${char}`
    const code = char.charCodeAt(0)
    // R's strings can't hold a NUL.
    if (code === 0) return ''
    return ESCAPES[char] ?? (code < 32 ? `\\${code.toString(8).padStart(3, '0')}` : char)
  })
  return mark + body + mark
}

/** A string literal, quotes included, that R reads back as exactly `text`. */
export function rStr(text: string): string {
  return quote(text, '"')
}

/** Letters outside ASCII parse only in some locales, so they don't count as bare. */
export function isBareName(name: string): boolean {
  return /^([A-Za-z]|\.(?!\d))[\w.]*$/.test(name) && !RESERVED_WORDS.has(name) && !/^\.\.(\.|\d+)$/.test(name)
}

/** `name` as a symbol: as it is when R parses it so, else in backticks. */
export function rName(name: string): string {
  return isBareName(name) ? name : quote(name, '`')
}

/** A comment that stays on one line, so that no part of `text` can become code. */
export function rComment(text: string): string {
  return `# ${text.replace(/[\r\n\u2028\u2029]+/g, ' ')}`
}

/** An environment's name (".GlobalEnv", "package:stats", `e1`, the path `e$inner`) as an expression. */
export function rEnvironment(envName: string): string {
  if (envName === '') return GLOBAL_ENV
  if (envName.startsWith('package:')) return `as.environment(${rStr(envName)})`
  return /[$`]|\[\[|^as\.environment\(/.test(envName) ? envName : rName(envName)
}

const NAME = /[\p{L}.][\p{L}\p{N}._]*|`(?:[^`\\]|\\.)+`/u.source
const STRING = /"(?:[^"\\]|\\.)*"/.source
const ACCESS_PATH = new RegExp(
  String.raw`^(?:${NAME}|as\.environment\(${STRING}\))(?:\$(?:${NAME})|\[\[(?:\d+L?|${STRING})\]\])*$`,
  'u',
)

/** Whether `code` only names an object, by `$name` and `[[literal]]` steps, and so does nothing when evaluated. */
export const isAccessPath = (code: string) => ACCESS_PATH.test(code)

/**
 * The expression that reaches an object from the global environment, where all code runs.
 * `accessPath` is R code already: `df`, `` `my data` ``, `lst$df`.
 */
export function qualifiedPath(accessPath: string, envName: string): string {
  const environment = rEnvironment(envName)
  return environment === GLOBAL_ENV ? accessPath : `${environment}$${accessPath}`
}

/** Throws for an object of a package: R can't assign to it. */
export function checkAssignable({ accessPath, envName }: { accessPath: string; envName: string }): void {
  if (!envName.startsWith('package:')) return
  throw new Error(
    `${accessPath} belongs to a package and can't be changed. Copy it, as in mine <- ${accessPath}, and open the copy.`,
  )
}
