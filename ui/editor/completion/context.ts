/*
 * Works out from the R text left of the cursor what kind of name is being typed and which span a
 * candidate would replace. analyzeContext scans the text up to the cursor first, and the mask it
 * gets lets the later bracket and comma counts ignore strings and comments. It then hands over to
 * subjectInString or subjectInCode, whose null becomes 'none'. In both, the tests go from the
 * special to the general and the first that fits decides, so their order matters.
 */
import {
  currentArgument,
  enclosingOpenParen,
  IDENTIFIER_CHAR,
  type MaskedText,
  matchOpen,
  readIdentLeft,
  type ScanResult,
  scan,
  skipLeft,
} from './scan'

type Subject =
  | { type: 'member'; object: string; quoted: boolean }
  | { type: 'namespace'; pkg: string }
  | { type: 'package'; quoted: boolean }
  | { type: 'column'; frames: string[] }
  | { type: 'argument'; fn: string }
  | { type: 'identifier' }

/** What kind of name is being typed. `prefix`, from `from` to `to`, is the text a candidate replaces. */
export type CompletionContext = { type: 'none' } | (Subject & { prefix: string; from: number; to: number })

type KnownFrame = (name: string) => boolean
type Call = { verb: string; verbStart: number; open: number }

/**
 * A list must not begin or end with whitespace: that would add the empty name, which is the verb
 * of a plain "(".
 */
const words = (text: string) => new Set(text.split(/\s+/))

/** Functions whose arguments see the columns of their data. */
const MASKING_VERBS = words(`filter mutate transmute summarise summarize arrange group_by ungroup select rename
  distinct count add_count tally slice slice_min slice_max slice_head slice_tail slice_sample pull relocate reframe
  across if_else case_when pivot_longer pivot_wider separate unite nest unnest fill drop_na replace_na subset with
  within transform`)
const AES_VERBS = words('aes aes_string')
const PACKAGE_ARG_FNS = words(`library require requireNamespace loadNamespace attachNamespace
  suppressPackageStartupMessages install.packages remove.packages packageVersion packageDescription citation`)
const PACKAGE_MULTIARG_FNS = words('p_load p_install p_load_gh')

const MAX_PIPE_STEPS = 64

function enclosingCall(source: MaskedText, pos: number): Call | null {
  const open = enclosingOpenParen(source, pos)
  if (open === null) return null
  const { name, start } = readIdentLeft(source.text, open)
  return { verb: name, verbStart: start, open }
}

function isPackageArgSlot(source: MaskedText, { verb, open }: Call, cursor: number): boolean {
  if (PACKAGE_MULTIARG_FNS.has(verb)) return true
  return PACKAGE_ARG_FNS.has(verb) && currentArgument(source, open, cursor).position === 0
}

/** The call's first argument when it is a bare name, alone or given as `data`, `x` or `.data`. */
function firstArgIdent(text: string, open: number): string | null {
  // Sticky, so it matches only right behind the "(". A bare name must be followed by a comma or
  // ")", so `df$x` gives null, while `data = df` needs nothing after it.
  const pattern = /\s*(?:([\w.]+)\s*[,)]|(?:data|x|\.data)\s*=\s*([\w.]+))/y
  pattern.lastIndex = open + 1
  const match = pattern.exec(text)
  return match?.[1] ?? match?.[2] ?? null
}

/** The name at the head of the pipe that leads to the verb starting at `end`. */
function resolvePipeSource(source: MaskedText, end: number): string | null {
  const { text, mask } = source
  let pos = end
  for (let step = 0; step < MAX_PIPE_STEPS; step++) {
    pos = skipLeft(text, pos, /\s/)
    if (pos === 0) return null
    if (mask[pos - 1]) pos -= 1
    else if (text.endsWith('|>', pos)) pos -= 2
    else if (text.endsWith('%>%', pos)) pos -= 3
    else if (text[pos - 1] === ')') {
      // For `df |> mutate(a = 1) |> filter(` this jumps from the ")" to the start of `mutate`, and
      // later rounds pass the first pipe and reach `df`.
      const open = matchOpen(source, pos - 1)
      if (open === null) return null
      pos = readIdentLeft(text, open).start
    } else return readIdentLeft(text, pos).name || null
  }
  return null
}

function resolveFrames(source: MaskedText, call: Call, knownFrame: KnownFrame): string[] {
  const names = [resolvePipeSource(source, call.verbStart), firstArgIdent(source.text, call.open)]
  // In `ggplot(df, aes(` the data belongs to the call around `aes`, and in `df |> ggplot(aes(` to
  // the pipe before that call.
  const outer = AES_VERBS.has(call.verb) ? enclosingCall(source, call.verbStart) : null
  if (outer) names.push(firstArgIdent(source.text, outer.open))
  if (outer?.verb) names.push(resolvePipeSource(source, outer.verbStart))
  return [...new Set(names)].filter((name) => name !== null).filter(knownFrame)
}

function subjectInString(source: ScanResult): Subject | null {
  const { text, stringStart } = source
  const before = skipLeft(text, stringStart, /\s/)
  // For `df[["` the name ends two characters before the quote; a bare `[[` gives an empty name and
  // falls through.
  const object = text.endsWith('[[', before) && readIdentLeft(text, before - 2).name
  if (object) return { type: 'member', object, quoted: true }
  const call = enclosingCall(source, stringStart)
  return call && isPackageArgSlot(source, call, stringStart) ? { type: 'package', quoted: true } : null
}

function subjectInCode(source: MaskedText, from: number, cursor: number, knownFrame: KnownFrame): Subject | null {
  const { text } = source
  // Neither a number nor the tail of a name like "größe" is the beginning of a name.
  if (/^\.?\d/.test(text.slice(from, cursor)) || /[\p{L}\p{M}]/u.test(text.charAt(from - 1))) return null

  const object = text.endsWith('$', from) && readIdentLeft(text, from - 1).name
  if (object) return { type: 'member', object, quoted: false }
  // ":::" ends with "::" too, so the longer sign is tested to choose how far to step back.
  const pkg = text.endsWith('::', from) && readIdentLeft(text, from - (text.endsWith(':::', from) ? 3 : 2)).name
  if (pkg) return { type: 'namespace', pkg }

  const call = enclosingCall(source, from)
  // A plain "(" has an empty verb and is treated like the top level.
  if (!call?.verb) return { type: 'identifier' }
  if (isPackageArgSlot(source, call, cursor)) return { type: 'package', quoted: false }
  const seesColumns = MASKING_VERBS.has(call.verb) || AES_VERBS.has(call.verb)
  const frames = seesColumns ? resolveFrames(source, call, knownFrame) : []
  if (frames.length > 0) return { type: 'column', frames }
  // Behind `mean(x = ` a value is expected, behind `mean(` the name of an argument may come.
  return currentArgument(source, call.open, cursor).isNamed
    ? { type: 'identifier' }
    : { type: 'argument', fn: call.verb }
}

export function analyzeContext(text: string, offset: number, knownFrame: KnownFrame): CompletionContext {
  const source = scan(text, offset)
  if (source.inComment) return { type: 'none' }
  // In a string the whole text since the quote is replaced, also blanks and signs that no
  // identifier has.
  const from = source.inString ? source.stringStart + 1 : skipLeft(text, offset, IDENTIFIER_CHAR)
  const subject = source.inString ? subjectInString(source) : subjectInCode(source, from, offset, knownFrame)
  return subject ? { ...subject, prefix: text.slice(from, offset), from, to: offset } : { type: 'none' }
}
