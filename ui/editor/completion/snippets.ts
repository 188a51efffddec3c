/**
 * Holds the snippets and reserved words that completion knows, and turns a snippet's body into
 * plain text with one caret position. Bodies mark their gaps with "$" and a digit; the markers are
 * removed on insertion, and there is no jumping from one gap to the next.
 */
type Snippet = { prefix: string; label: string; detail: string; body: string }

export const SNIPPETS: readonly Snippet[] = [
  { prefix: 'lib', label: 'library', detail: 'library(pkg)', body: 'library($0)' },
  {
    prefix: 'ggplot',
    label: 'ggplot + geom',
    detail: 'ggplot(data, aes()) + geom_*()',
    body: 'ggplot($1, aes($2)) +\n  geom_$0()',
  },
  { prefix: 'stread', label: 'st_read', detail: 'read a vector layer with sf', body: 'st_read("$0")' },
  { prefix: 'pipe', label: 'dplyr pipeline', detail: 'data |> verb()', body: '$1 |>\n  filter($0)' },
  { prefix: 'mutate', label: 'mutate()', detail: 'add / change columns', body: 'mutate($0)' },
  { prefix: 'forloop', label: 'for loop', detail: 'for (i in seq)', body: 'for ($1 in $2) {\n  $0\n}' },
  { prefix: 'fun', label: 'function', detail: 'function definition', body: '$1 <- function($2) {\n  $0\n}' },
  { prefix: 'ifelse', label: 'if / else', detail: 'if (cond) {} else {}', body: 'if ($1) {\n  $2\n} else {\n  $0\n}' },
  {
    prefix: 'tmap',
    label: 'tmap map',
    detail: 'tm_shape() + tm_polygons()',
    body: 'tm_shape($1) +\n  tm_polygons($0)',
  },
]

export const R_KEYWORDS: readonly string[] = `if else for while repeat function return break next in TRUE FALSE NULL
  NA NA_integer_ NA_real_ NA_character_ Inf NaN`.split(/\s+/)

/**
 * Takes one digit per marker, so "$10" would leave a "0" behind.
 */
const withoutMarkers = (text: string) => text.replace(/\$\d/g, '')

/** The body without its markers, and the caret's place in it: at "$1", else at "$0", else at the end. */
export function expandSnippet(body: string): { text: string; caret: number } {
  // For `ggplot($1, aes($2))` the caret lands at 7, right behind the first "(". It is measured in
  // the stripped text, since markers before the target disappear as well.
  const target = body.indexOf(/\$1(?!\w)/.test(body) ? '$1' : '$0')
  return { text: withoutMarkers(body), caret: withoutMarkers(target < 0 ? body : body.slice(0, target)).length }
}
