/** The end of every import: its code runs, and what it made opens. */
import { GLOBAL_ENV, rName } from '@/core/r/code'
import { runCode } from '@/core/r/run'
import { triggerDataViewerRefresh } from '@/core/refresh-registry'
import { type Keys, maskKeys } from '@/core/secrets'
import { openDataViewer } from '@/core/stores/editor'
import { useSelectionStore } from '@/layers/selection-store'

/** `run` goes to R alone; `shown` is for the code pane and the console. */
export type ImportCode = { run: string; shown: string }

/** Builds the code twice, with the keys and with their masks. */
export function withKeys(keys: Keys, build: (keys: Keys) => string): ImportCode {
  return { run: build(keys), shown: build(maskKeys(keys)) }
}

/** Code that is only comments would load nothing, and succeed. */
export const loadsNothing = (code: string) => code.split('\n').every((line) => /^\s*(#|$)/.test(line))

/** Echoes and runs the connector's code. Gives the text of its failure, or null. */
export async function runImport({ run, shown }: ImportCode): Promise<string | null> {
  // Masked code can't be run again, so it stays out of the input history.
  const result = await runCode(run, { echo: shown, history: false, reportError: false })
  return result.success ? null : result.error || 'Execution failed'
}

/** A global variable, by its plain name. `part` is R code that leads to the table inside a list: "$osm_lines". */
export type ImportResult = { name: string; isSpatial: boolean; part?: string }

/** Shows the result in a data viewer. One that is open already reads its rows anew. */
export function openResult({ name, isSpatial, part = '' }: ImportResult): void {
  const accessPath = rName(name) + part
  const objectClass = isSpatial ? 'sf' : 'data.frame'
  // An object of that name may have had rows selected.
  useSelectionStore.getState().clearSelection(accessPath, GLOBAL_ENV)
  openDataViewer(name, GLOBAL_ENV, objectClass, accessPath)
  triggerDataViewerRefresh(accessPath, GLOBAL_ENV)
}
