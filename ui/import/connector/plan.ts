/** From the dialog's state to what Load will do. */
import type { Keys } from '@/core/secrets'
import { type ImportCode, type ImportResult, withKeys } from '../run-import'
import { buildKaggleCode, fileVarNames } from './kaggle'
import { buildDynamicCode } from './live-code'
import { buildManualCode, headerSecrets, type ManualRequest } from './manual-code'
import { sourceIsSpatial } from './sources/catalogue'
import { type ConnectorState, DEFAULT_VAR_NAME, type Selection } from './store'

export type ImportPlan = {
  code: ImportCode
  canLoad: boolean
  /** The tabs to open; the last comes to the front. */
  results: readonly ImportResult[]
  /** Those in the code that are no stored keys. */
  secrets?: readonly string[]
}

/**
 * The typed name may be empty while the user is still editing. The script then uses the default
 * name so that it stays valid R, but loading waits for a name of the user's own.
 */
export function manualPlan(typed: ManualRequest): ImportPlan {
  const name = typed.varName.trim()
  const request = { ...typed, url: typed.url.trim(), varName: name || DEFAULT_VAR_NAME }
  // The same request is built twice, with the real secret to run and with the mask to show. A
  // GeoTIFF announces no result, so no tab opens for it.
  return {
    code: { run: buildManualCode(request), shown: buildManualCode(request, { masked: true }) },
    canLoad: request.url !== '' && name !== '',
    results: request.format === 'geotiff' ? [] : [{ name, isSpatial: request.format === 'geojson' }],
    secrets: headerSecrets(request),
  }
}

export function browsePlan(selection: Selection, state: ConnectorState, keys: Keys): ImportPlan {
  const { params, listing, checkedFiles } = state
  if (selection.kind === 'kaggle') {
    const prefix = state.varPrefix.trim()
    // The listing may be null, an error or a set of files, and only some of these carry a zip
    // path.
    const zipPath = listing && 'zipPath' in listing ? listing.zipPath : undefined
    // The inner keys hide the outer ones on purpose: the builder must write whatever withKeys
    // hands it, here and in the two plans below.
    return {
      code: withKeys(keys, (keys) => buildKaggleCode(selection.result.id, checkedFiles, prefix, keys, zipPath)),
      canLoad: checkedFiles.length > 0,
      results: fileVarNames(checkedFiles, prefix).map((name) => ({ name, isSpatial: false })),
    }
  }

  const isNamed = state.varName.trim() !== ''
  const name = state.varName.trim() || DEFAULT_VAR_NAME
  const result = { name, isSpatial: sourceIsSpatial(selection.source) }
  if (selection.kind === 'dataset') {
    // The part leads from the variable to its table, such as "[[1]]" for NOAA's daily summaries;
    // it is undefined where the variable is the table itself.
    return {
      code: withKeys(keys, (keys) => selection.dataset.buildCode(params, name, keys)),
      canLoad: isNamed,
      results: [{ ...result, part: selection.dataset.tablePart(params) }],
    }
  }
  return {
    code: withKeys(keys, (keys) => buildDynamicCode(selection.source, selection.result, params, name, keys)),
    canLoad: isNamed && selection.result.url !== '',
    results: [result],
  }
}
