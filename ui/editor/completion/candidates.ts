/*
 * Works out the completion list for a cursor position. getCompletions has the context analysed,
 * gather builds candidates for what fits it, and rank sorts them by the prefix. Nothing is fetched
 * here: columns and formals that deps can't supply yet are noted in wants, and the caller asks
 * again when they have arrived. Each kind carries a bias that settles the order among weak
 * matches, from arguments at -2 up to keywords at 8.
 */
import { GLOBAL_ENV, rName } from '@/core/r/code'
import type { ColumnInfo, FormalArgument } from '@/core/r/protocol'
import type { CompletionKind } from '@/core/type-icons'
import { analyzeContext, type CompletionContext } from './context'
import type { EnvIndex, IndexedFunction, IndexedObject } from './env-index'
import { type Match, rank } from './ranking'
import { R_KEYWORDS, SNIPPETS } from './snippets'

type Candidate = {
  /**
   * Must be unique within a list, since the popup uses it as the row's key. Hence the kind in
   * front, and the environment, package or frame where a name can occur in several.
   */
  id: string
  label: string
  insertText: string
  /** Moves the caret after the insertion: -1 puts it between a call's parentheses. */
  cursorOffset?: number
  kind: CompletionKind
  rType?: string
  detail?: string
  /** Among weak matches the lower bias ranks first. */
  bias: number
}

export type CompletionCandidate = Candidate & Match
export type CompletionPackage = { name: string; version: string; loaded: boolean }

export type CompletionDeps = {
  index: EnvIndex
  /**
   * Undefined means not known yet and can put the table on wants; an empty array is an answer and
   * asks for nothing more.
   */
  getColumns(name: string, envName: string): ColumnInfo[] | undefined
  getFormals(fn: string): FormalArgument[] | undefined
  getPackages(): CompletionPackage[]
}

/** The lists that only R knows and that haven't been fetched yet. */
export type Wants = { columns: { name: string; envName: string }[]; formals: string[] }

export type CompletionResult = {
  from: number
  to: number
  /** The text to replace stands inside a string. */
  quoted: boolean
  candidates: CompletionCandidate[]
  wants: Wants
}

// R lists `if`, `for` and `function` as functions and `...` as an argument, but nobody writes them in backticks.
const WRITTEN_BARE = new Set([...R_KEYWORDS, '...'])
const callName = (name: string) => (WRITTEN_BARE.has(name) ? name : rName(name))

const objectCandidate = ({ name, rClass, envName, columns }: IndexedObject): Candidate => ({
  id: `obj:${envName}:${name}`,
  label: name,
  insertText: rName(name),
  kind: 'object',
  rType: rClass,
  detail: columns ? `${columns.length} cols` : undefined,
  bias: 0,
})

/**
 * When a parenthesis already follows the word, just the name goes in: medi before (x) becomes
 * median(x), not median()(x).
 */
const functionCandidate = ({ name, pkg }: IndexedFunction, parenFollows: boolean, bias: number): Candidate => ({
  id: `fn:${pkg ?? ''}:${name}`,
  label: name,
  insertText: parenFollows ? callName(name) : `${callName(name)}()`,
  cursorOffset: parenFollows ? 0 : -1,
  kind: 'function',
  rType: 'function',
  detail: pkg,
  bias,
})

/**
 * Inside a string the name is escaped for the quote around it. Backslashes come first, or those
 * added before the quotes would be doubled.
 */
const columnCandidate = ({ name, type }: ColumnInfo, frame: string, quote: string | null): Candidate => ({
  id: `col:${frame}:${name}`,
  label: name,
  insertText: quote ? name.replaceAll('\\', '\\\\').replaceAll(quote, `\\${quote}`) : rName(name),
  kind: 'column',
  rType: type,
  detail: frame,
  bias: quote ? 0 : -1,
})

const argumentCandidate = (argument: FormalArgument): Candidate => ({
  id: `arg:${argument.name}`,
  label: argument.name,
  insertText: `${callName(argument.name)} = `,
  kind: 'argument',
  rType: 'argument',
  detail: argument.default || undefined,
  bias: -2,
})

const packageCandidate = ({ name, version, loaded }: CompletionPackage): Candidate => ({
  id: `pkg:${name}`,
  label: name,
  insertText: name,
  kind: 'package',
  rType: 'package',
  detail: [version, loaded && 'loaded'].filter(Boolean).join(' · '),
  bias: loaded ? -1 : 0,
})

/**
 * Built once, as nothing in it depends on the session. A snippet's insertText is still its raw
 * body, which the completer expands on acceptance.
 */
const LANGUAGE: Candidate[] = [
  ...SNIPPETS.map(({ prefix, label, detail, body }): Candidate => {
    return { id: `snippet:${prefix}`, label: prefix, insertText: body, kind: 'snippet', rType: label, detail, bias: 5 }
  }),
  ...R_KEYWORDS.map(
    (word): Candidate => ({ id: `kw:${word}`, label: word, insertText: word, kind: 'keyword', bias: 8 }),
  ),
]

type NameContext = Exclude<CompletionContext, { type: 'none' }>

/** Everything that fits the context; what is missing for it is noted in `wants`. */
function gather(context: NameContext, text: string, deps: CompletionDeps, wants: Wants): Candidate[] {
  const { index } = deps
  const objects = () => index.objects.map(objectCandidate)

  // There are thousands of functions, so only those that can reach the list are worked out.
  function functions(bias: number, offered = index.functions) {
    // Functions are ranked twice, here among themselves and in getCompletions with all the rest,
    // so both rounds have to use the same bias.
    const names = offered.map((fn) => ({ id: fn.name, label: fn.name, bias, fn }))
    return rank(names, context.prefix).map(({ fn }) => functionCandidate(fn, text[context.to] === '(', bias))
  }

  function columns(frame: string, quote: string | null) {
    // A name that the index doesn't know is taken for a data frame in the global environment, and
    // its columns are asked for. One that is known to be something else, such as a plain list, is
    // not.
    const { envName = GLOBAL_ENV, isDataFrame = true } = index.byName.get(frame) ?? {}
    const known = deps.getColumns(frame, envName)
    if (!known && isDataFrame) wants.columns.push({ name: frame, envName })
    return (known ?? []).map((column) => columnCandidate(column, frame, quote))
  }

  switch (context.type) {
    case 'member':
      // The opening quote stands just before the text to replace: in df[["my c that text begins at
      // 5, and the quote is at 4.
      return columns(context.object, context.quoted ? text.charAt(context.from - 1) : null)
    case 'namespace': {
      const ofPackage = index.functions.filter(({ pkg }) => pkg === context.pkg)
      return functions(4, ofPackage)
    }
    case 'column':
      return [...context.frames.flatMap((frame) => columns(frame, null)), ...functions(3)]
    case 'package':
      return deps.getPackages().map(packageCandidate)
    case 'argument': {
      const formals = deps.getFormals(context.fn)
      // Missing formals don't hold up the rest; objects and functions are offered in the meantime.
      if (!formals) wants.formals.push(context.fn)
      return [...(formals ?? []).map(argumentCandidate), ...objects(), ...functions(4)]
    }
    case 'identifier':
      return [...objects(), ...functions(4), ...LANGUAGE]
  }
}

export function getCompletions(text: string, offset: number, deps: CompletionDeps): CompletionResult {
  const wants: Wants = { columns: [], formals: [] }
  // Here an unknown name does not count as a data frame, unlike in columns above. Otherwise
  // unknown |> filter( would be completed with columns instead of arguments.
  const context = analyzeContext(text, offset, (name) => deps.index.byName.get(name)?.isDataFrame ?? false)
  if (context.type === 'none') return { from: offset, to: offset, quoted: false, candidates: [], wants }
  const candidates = rank(gather(context, text, deps, wants), context.prefix)
  // Some contexts have no quoted field at all; they count as outside a string.
  return { from: context.from, to: context.to, quoted: 'quoted' in context && context.quoted, candidates, wants }
}
