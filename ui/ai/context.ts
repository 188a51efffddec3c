/** What the model is told of the session. Keys are masked before anything is cut: half a key can't be recognised. */
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV, rName } from '@/core/r/code'
import { isFunction } from '@/core/r/functions'
import type { EnvironmentListing, EnvironmentObject } from '@/core/r/protocol'
import { settled } from '@/core/r/run'
import { hideSecrets } from '@/core/secrets'
import { entryAddress, isServersObject } from '@/core/stores/environment'
import type { ConsoleEntry } from '@/core/stores/session'
import { EXECUTE_R_TOOL } from './wire/exchange'

type ConsoleLine = Pick<ConsoleEntry, 'type' | 'text'>

/**
 * The `[DatasetName]` form that is promised here is the one that `detectMentionedObjects` looks
 * for.
 */
const PREAMBLE = [
  'You are an expert R and geospatial data science assistant embedded in Tervik, an R code editor and console ' +
    'application for spatial data analysis.',
  'Help the user analyse their data, write and debug R code, explain spatial and statistical concepts, and interpret ' +
    "results. You have full visibility of the user's R environment, given below, including the column names and types " +
    'of the loaded datasets.',
  'When the user names a dataset as [DatasetName], they mean the R object of that name in their environment. Consult ' +
    'the environment context before you guess at a data structure.',
  'Prefer concise, runnable R code blocks. For visualisations prefer ggplot2, tmap or leaflet, as suits the data.',
].join('\n\n')

const AUTOPILOT_NOTE =
  `You have the \`${EXECUTE_R_TOOL.name}\` tool to run R commands in the user's live session: use it to inspect data, ` +
  'run calculations and answer questions directly from the data.'

const PREVIEW_ROWS = 5

/**
 * Filters the global environment alone. The other entries are passed on as they are, and the given
 * listing isn't changed.
 */
export function withoutServersObjects(listing: EnvironmentListing, systemNames: readonly string[]): EnvironmentListing {
  const names = new Set(systemNames)
  return listing.map((entry) =>
    entry.name === GLOBAL_ENV
      ? { ...entry, objects: entry.objects.filter((object) => !isServersObject(object, names)) }
      : entry,
  )
}

export const userEnvironments = (listing: EnvironmentListing) => listing.filter(({ isSearchPath }) => !isSearchPath)

/**
 * Begins with a blank, as it is set right behind the class: `[150, 2]` gives ` [150×2]`, `[null,
 * 3]` gives ` [?×3]`. A length of 0 is shown, only null is left out.
 */
function dimensionNote({ dim, length }: EnvironmentObject): string {
  if (dim) return ` [${dim.map((extent) => extent ?? '?').join('×')}]`
  return length === null ? '' : ` (length ${length})`
}

function describe(object: EnvironmentObject): string[] {
  const line = `- \`${object.name}\`: ${object.class}${dimensionNote(object)} — ${object.preview}`
  // Undefined without columns and empty for an empty list; either way the second line is left out.
  const columns = object.columns?.map(({ name, type }) => `${name} (${type})`).join(', ')
  return columns ? [line, `  columns: ${columns}`] : [line]
}

/**
 * Gives an empty text if there is no user environment. Environments without objects still count
 * when it is decided whether headings are needed, so one filled and one empty environment give one
 * heading.
 */
export function buildEnvContext(listing: EnvironmentListing): string {
  const environments = userEnvironments(listing)
  if (environments.length === 0) return ''
  const lines = environments.flatMap(({ name, objects }) => [
    ...(environments.length > 1 && objects.length > 0 ? ['', `### ${name}`] : []),
    ...objects.flatMap(describe),
  ])
  return hideSecrets(['## R Environment', ...lines].join('\n'))
}

const CONSOLE_PREFIXES = { input: '> ', error: '[error] ', output: '', info: '' }

/**
 * Cuts twice from the front, first by entries, then by characters, so the newest lines stay. Both
 * limits must be at least 1, since `slice(-0)` keeps everything. The heading isn't counted in the
 * limit.
 */
export function buildConsoleContext(entries: readonly ConsoleLine[], maxEntries = 25, maxCharacters = 4000): string {
  if (entries.length === 0) return ''
  // A line of R's output brings its own line break.
  const items = entries.slice(-maxEntries).map(({ type, text }) => CONSOLE_PREFIXES[type] + text.replace(/\n$/, ''))
  // The items are joined and masked as one text before the cut. Spreading splits by code points,
  // so the cut can't halve an emoji.
  const history = [...hideSecrets(items.join('\n'))].slice(-maxCharacters).join('')
  return `## Recent Console\nThe user's R console history (most recent last):\n\n${history}`
}

function detectMentionedObjects(text: string, listing: EnvironmentListing): string[] {
  // Search path entries are included: a package's dataset can be previewed though the environment
  // section doesn't list it.
  const names = new Set(listing.flatMap(({ objects }) => objects.map(({ name }) => name)))
  // The closing `\b` drops the full stop of a sentence, so `_raw.` gives `_raw`. A name with a
  // leading dot isn't matched whole after a blank or a bracket, as no word boundary stands there.
  const bare = text.match(/\b[A-Za-z_.][\w.]*\b/g) ?? []
  // Completion writes any name between the brackets, also one with blanks or accents.
  const bracketed = text.match(/(?<=\[)[^[\]]+(?=\])/g) ?? []
  // Ordinary words fall out here because no object bears their name. The set keeps a name that was
  // written twice from costing two requests.
  return [...new Set([...bare, ...bracketed])].filter((word) => names.has(word))
}

const tableRow = (cells: readonly string[]) => `| ${cells.join(' | ')} |`

async function previewOf(name: string, listing: EnvironmentListing): Promise<string | null> {
  const isNamed = (object: EnvironmentObject) => object.name === name
  // The first entry of the listing that has the name decides. If the name is a function there,
  // later entries aren't tried.
  const entry = listing.find(({ objects }) => objects.some(isNamed))
  // "is", "with" and "data" all name functions, and each request may have to wait for a running script.
  if (!entry || entry.objects.filter(isNamed).some(isFunction)) return null
  const reply = await settled(rClient.getObjectDataFrame(name, entryAddress(entry), rName(name), 0, PREVIEW_ROWS))
  // A table without columns gives nothing to show, while one without rows still tells its column
  // names.
  if (!reply.success || reply.columns.length === 0) return null
  const header = reply.columns.map((column) => column.name)
  const rows = reply.rows.map(tableRow).join('\n')
  return hideSecrets([`### \`${name}\` preview`, tableRow(header), tableRow(header.map(() => '---')), rows].join('\n'))
}

/** Never fails: an object whose rows can't be had goes without a preview. */
export async function buildSystemPrompt(
  text: string,
  listing: EnvironmentListing,
  consoleEntries: readonly ConsoleLine[],
  autoPilot: boolean,
): Promise<string> {
  const previews: string[] = []
  // One request at a time, each awaited before the next, so the previews stand in the order in
  // which the names were found.
  for (const name of detectMentionedObjects(text, listing)) {
    const preview = await previewOf(name, listing)
    if (preview) previews.push(preview)
  }
  // An empty console text and the two `false` values are filtered out below, so an absent section
  // leaves no blank lines.
  const optional = [
    buildConsoleContext(consoleEntries),
    autoPilot && AUTOPILOT_NOTE,
    previews.length > 0 && `## Referenced Object Previews\n${previews.join('\n\n')}`,
  ]
  return [PREAMBLE, buildEnvContext(listing), ...optional.filter(Boolean)].join('\n\n')
}

/** Keeps the head and the tail of a long text. */
export function truncateForModel(text: string, limit = 8000): string {
  const characters = [...text]
  const leftOut = characters.length - limit
  if (leftOut <= 0) return text
  // With the default limit the head has 4800 characters and the tail the other 3200. For a text of
  // 8001 the tail begins at index 4801, and just the character at 4800 is lost. The note in the
  // middle comes on top of the limit.
  const headLength = Math.floor(limit * 0.6)
  const [head, tail] = [characters.slice(0, headLength), characters.slice(headLength + leftOut)]
  return `${head.join('')}\n… [${leftOut} characters truncated] …\n${tail.join('')}`
}
