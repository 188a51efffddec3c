/** What the user does in the list of sources. */
import { debouncer } from '@/core/debouncer'
import { rClient } from '@/core/r/client'
import { errorText } from '@/core/r/errors'
import type { Keys } from '@/core/secrets'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { toRVarName } from '../var-name'
import { isLoadableExtension, KAGGLE_KEYS_MISSING, type KaggleCategory } from './kaggle'
import { type DynamicResult, searchCatalogue } from './live-search'
import type { DataSource, DataSourceDataset } from './sources/definition'
import { type Listing, type Selection, useConnectorStore } from './store'

const { getState: get, setState: set } = useConnectorStore

const TYPING_PAUSE_MS = 400

/**
 * The keys are read only after init has settled, because the store may not have loaded them
 * before.
 */
async function storedKeys(): Promise<Keys> {
  await useApiKeysStore.getState().init()
  return useApiKeysStore.getState().keys
}

/**
 * The controller of the latest search. It is replaced at each start, so aborting it can only hit
 * the search before.
 */
let running: AbortController | undefined
const afterTyping = debouncer(search, TYPING_PAUSE_MS, Infinity)

/** Searches the expanded catalogue, if there is one, in place of any search that waits or runs. */
async function search(): Promise<void> {
  // Without this, a category chosen right after typing would search at once and then again when
  // the pause ends.
  afterTyping.cancel()
  running?.abort()
  running = new AbortController()
  const { signal } = running
  const { expanded: source, datasetSearch: text, kaggleCategory: category } = get()
  // Cleared before the early return, so that collapsing a source or opening one without a live
  // catalogue leaves no old results behind.
  set({ found: null })
  if (!source?.dynamicType) return
  const found = await searchCatalogue(source.dynamicType, { source, text, category, keys: await storedKeys(), signal })
  // An aborted search still resolves, with an error as its answer. Dropping it keeps that error,
  // or a late reply, from covering the newer search.
  if (!signal.aborted) set({ found })
}

/** A live result goes with its list; a curated dataset stays selected. */
function startAfresh(): void {
  const { selection } = get()
  set({ datasetSearch: '', selection: selection?.kind === 'dataset' ? selection : null })
  void search()
}

export function toggleSource(source: DataSource): void {
  // Clicking the source that is already expanded collapses it.
  set({ expanded: get().expanded === source ? null : source })
  startAfresh()
}

export function chooseKaggleCategory(kaggleCategory: KaggleCategory): void {
  set({ kaggleCategory })
  startAfresh()
}

export function typeDatasetSearch(datasetSearch: string): void {
  // The text is stored at once so that the box follows the typing; only the search waits.
  set({ datasetSearch })
  afterTyping.trigger()
}

export function selectDataset(source: DataSource, dataset: DataSourceDataset): void {
  set({
    selection: { kind: 'dataset', source, dataset },
    params: Object.fromEntries(dataset.params.map((param) => [param.id, param.default])),
    varName: toRVarName(dataset.label),
    error: null,
  })
}

async function listKaggleFiles(ref: string): Promise<Listing> {
  const { kaggle_username: user, kaggle: key } = await storedKeys()
  if (!user || !key) return { error: KAGGLE_KEYS_MISSING }
  try {
    const reply = await rClient.kaggleFiles(ref, user, key)
    if (!reply.success) return { error: reply.error || 'Could not retrieve file list.' }
    return reply.files.length > 0 ? reply : { error: 'No files found in this dataset archive.' }
  } catch (failure) {
    return { error: `Failed to fetch files: ${errorText(failure)}` }
  }
}

export async function selectResult(source: DataSource, result: DynamicResult): Promise<void> {
  // A new object for each click, which serves below as the mark of this request, even if the same
  // result is picked twice.
  const selection: Selection = { kind: source.dynamicType === 'kaggle' ? 'kaggle' : 'live', source, result }
  const varName = toRVarName(result.label || result.id)
  set({ selection, varName, params: {}, varPrefix: '', listing: null, checkedFiles: [], error: null })
  if (selection.kind !== 'kaggle') return
  const listing = await listKaggleFiles(result.id)
  // The user may have picked something else or changed the list during the fetch; its files must
  // not land under another selection.
  if (get().selection !== selection) return
  const names = 'files' in listing ? listing.files.map(({ name }) => name) : []
  set({ listing, checkedFiles: names.filter(isLoadableExtension) })
}

export function checkFile(name: string, isChecked: boolean): void {
  // The name is taken out first, so checking it twice can't list it twice. A newly checked file
  // goes to the end.
  const others = get().checkedFiles.filter((other) => other !== name)
  set({ checkedFiles: isChecked ? [...others, name] : others })
}
