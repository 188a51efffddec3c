/*
 * Turns a Kaggle dataset and the files chosen from it into an R script that downloads the archive,
 * unpacks it and reads each file into its own variable. One table of readers decides both which
 * files count as loadable and how they are read. Names from the server reach the script only as
 * quoted strings, as a comment or cleaned for use in a path.
 */
import { getExt } from '@/core/paths'
import { rComment, rName, rStr } from '@/core/r/code'
import type { Keys } from '@/core/secrets'
import { SHOW_REFUSAL } from '../providers/r-lines'
import { toRVarName } from '../var-name'

export const KAGGLE_API = 'https://www.kaggle.com/api/v1'
export const KAGGLE_KEYS_MISSING = 'Kaggle username and API key required. Add them in Settings → API Keys.'

export const KAGGLE_CATEGORIES = [
  { id: 'all', label: 'All', searchTerm: '' },
  { id: 'ml', label: 'Machine Learning', searchTerm: 'machine learning' },
  { id: 'nlp', label: 'NLP', searchTerm: 'natural language processing' },
  { id: 'cv', label: 'Computer Vision', searchTerm: 'computer vision' },
  { id: 'health', label: 'Healthcare', searchTerm: 'healthcare medicine' },
  { id: 'finance', label: 'Finance', searchTerm: 'finance economics' },
  { id: 'earth', label: 'Earth & Nature', searchTerm: 'environment climate earth' },
  { id: 'sports', label: 'Sports', searchTerm: 'sports' },
  { id: 'social', label: 'Social Science', searchTerm: 'social science' },
  { id: 'viz', label: 'Visualization', searchTerm: 'data visualization' },
  { id: 'edu', label: 'Education', searchTerm: 'education' },
  { id: 'gov', label: 'Government', searchTerm: 'government policy' },
] as const

export type KaggleCategory = (typeof KAGGLE_CATEGORIES)[number]

/**
 * Each reader takes R code that yields a path, not the path itself, so its argument must already
 * be quoted or built by a call.
 */
const READERS = new Map<string, (path: string) => string>([
  ['csv', (path) => `tervik_read_csv(${path})`],
  ['tsv', (path) => `tervik_read_csv(${path}, sep = "\\t")`],
  ['json', (path) => `jsonlite::fromJSON(${path}, bigint_as_char = TRUE)`],
  ['parquet', (path) => `arrow::read_parquet(${path})`],
  ['xlsx', (path) => `readxl::read_excel(${path})`],
  ['xls', (path) => `readxl::read_excel(${path})`],
  ['feather', (path) => `arrow::read_feather(${path})`],
])

export const isLoadableExtension = (fileName: string) => READERS.has(getExt(fileName))

/** A variable for each file, also where only letters tell them apart that its name can't hold. */
export function fileVarNames(fileNames: readonly string[], prefix: string): string[] {
  const names = new Set<string>()
  for (const fileName of fileNames) {
    const stem = (prefix && `${prefix}_`) + toRVarName(fileName)
    let name = stem
    // With the prefix x, "a.csv" takes x_a; "a.json" finds that taken and gets x_a_2. A third
    // would go on to x_a_3.
    for (let count = 2; names.has(name); count++) name = `${stem}_${count}`
    names.add(name)
  }
  // A set keeps the order of insertion and each pass adds exactly one new name, so the names match
  // the files by position, which buildKaggleCode relies on.
  return [...names]
}

function readerForFile(fileName: string, varName: string): string {
  // A file without a reader gives an empty line instead of code that would fail.
  const read = READERS.get(getExt(fileName))
  return read ? `${rName(varName)} <- ${read(`file.path(tmp_dir, ${rStr(fileName)})`)}` : ''
}

/** The ref comes from a server and must not lead out of R's temporary folder. */
const asFileName = (text: string) => text.replace(/\W/gu, '_')
const inTempFolder = (name: string) => `file.path(tempdir(), ${rStr(name)})`

/** `zipPath` is where the listing left the archive, so that one download serves both. */
export function buildKaggleCode(
  ref: string,
  files: readonly string[],
  prefix: string,
  keys: Keys,
  zipPath?: string,
): string {
  if (files.length === 0) return '# Select at least one file to load'
  // Drops the owner: "o/data" gives "data". Without a slash indexOf is -1, so the slice starts at
  // 0 and keeps the whole ref.
  const slug = ref.slice(ref.indexOf('/') + 1)
  // Named together, since a number at the end depends on the files before it.
  const names = fileVarNames(files, prefix)
  // The script downloads only if the archive is missing or has a size of 0, so running it again
  // reuses the earlier download. Without stored keys it holds placeholders for the user to fill
  // in.
  return [
    'library(httr2)',
    '',
    rComment(`Download Kaggle dataset: ${ref}`),
    `tmp_zip <- ${zipPath ? rStr(zipPath) : inTempFolder(`.kaggle_${asFileName(ref)}.zip`)}`,
    `tmp_dir <- ${inTempFolder(`kaggle_${asFileName(slug)}`)}`,
    'dir.create(tmp_dir, recursive = TRUE, showWarnings = FALSE)',
    '',
    'if (!file.exists(tmp_zip) || file.info(tmp_zip)$size == 0) {',
    `  request(${rStr(`${KAGGLE_API}/datasets/download/${ref}`)}) |>`,
    `    req_auth_basic(${rStr(keys.kaggle_username || 'your_username')}, ${rStr(keys.kaggle || 'your_api_key')}) |>`,
    `    ${SHOW_REFUSAL} |>`,
    '    req_perform() |>',
    '    resp_body_raw() |>',
    '    writeBin(tmp_zip)',
    '}',
    '',
    'tervik_unzip(tmp_zip, tmp_dir)',
    '',
    '# Load selected files',
    ...files.map((file, index) => readerForFile(file, names[index] ?? '')),
  ].join('\n')
}
