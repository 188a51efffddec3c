import { create } from 'zustand'
import type { KaggleFiles } from '@/core/r/protocol'
import { KAGGLE_CATEGORIES, type KaggleCategory } from './kaggle'
import type { DynamicResult, SearchAnswer } from './live-search'
import type { ManualRequest } from './manual-code'
import type { DataSource, DataSourceDataset, ParamValues } from './sources/definition'

export type Mode = 'browse' | 'webapis' | 'manual'

export type Selection =
  | { kind: 'dataset'; source: DataSource; dataset: DataSourceDataset }
  | { kind: 'live' | 'kaggle'; source: DataSource; result: DynamicResult }

export type Listing = KaggleFiles | { error: string }

export const DEFAULT_VAR_NAME = 'mydata'

export type ConnectorState = {
  mode: Mode
  sourceSearch: string
  expanded: DataSource | null
  datasetSearch: string
  kaggleCategory: KaggleCategory
  /** Null while the search runs. */
  found: SearchAnswer | null
  selection: Selection | null
  params: ParamValues
  varName: string
  /** The files of the selected Kaggle dataset; null while they are listed. */
  listing: Listing | null
  /** In the order of ticking, which is that of loading. */
  checkedFiles: readonly string[]
  varPrefix: string
  manual: ManualRequest
  isLoading: boolean
  error: string | null
}

/** What outlasts a closing of the dialog. */
export const useConnectorStore = create<ConnectorState>(() => ({
  mode: 'browse',
  sourceSearch: '',
  expanded: null,
  datasetSearch: '',
  kaggleCategory: KAGGLE_CATEGORIES[0],
  found: null,
  selection: null,
  params: {},
  varName: DEFAULT_VAR_NAME,
  listing: null,
  checkedFiles: [],
  varPrefix: '',
  manual: {
    url: '',
    authHeader: '',
    queryRows: [{ id: '1', key: '', value: '' }],
    format: 'json',
    recordLimit: 0,
    varName: DEFAULT_VAR_NAME,
  },
  isLoading: false,
  error: null,
}))
