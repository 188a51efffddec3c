/** Run: makes sure that the code will meet what the user saw, runs it, and shows the result. */
import { type ListedObject, type ObjectAddress, objectAt } from '@/core/pickers/listed-objects'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV, rName } from '@/core/r/code'
import { runOrThrow } from '@/core/r/turns'
import { dataViewerHoldsRows, triggerDataViewerRefresh } from '@/core/refresh-registry'
import { openDataViewer } from '@/core/stores/editor'
import { useEnvironmentStore } from '@/core/stores/environment'
import { useSessionStore } from '@/core/stores/session'
import { confirmStagedEdits } from '@/editing/leave-guard'
import { refreshLayer } from '@/editing/stale-layers'
import { showsObject } from '@/layers/layers'
import { useSelectionStore } from '@/layers/selection-store'
import { useSpatialStore } from '@/layers/spatial-store'
import type { ToolOperation } from './model'
import type { ToolPipeline } from './pipeline'
import { chosenObjects, codeOf, type FormState, guardedCodeOf, isStoredLayer, planTool, type ToolInput } from './plan'
import { currentSession } from './session'

/**
 * Read from the store at each call, so that a later step of a run sees the layers of that moment.
 */
const layersOf = (address: ObjectAddress) =>
  useSpatialStore.getState().layers.filter((layer) => showsObject(layer, address))

/**
 * A blank output stands for `result`. For a name in backticks the plain text goes into `name` and
 * the quoted form into `accessPath`; anything else, `lst$df` for instance, is used as typed for
 * both.
 */
function outputObject(output: string): ObjectAddress & { name: string } {
  const target = output.trim() || 'result'
  const quoted = /^`([^`\\]+)`$/.exec(target)?.[1]
  return { name: quoted ?? target, accessPath: quoted ? rName(quoted) : target, envName: GLOBAL_ENV }
}

function hasStagedEdits({ accessPath, envName }: ObjectAddress): boolean {
  const { pendingGeometryEdits, pendingEditMeta } = useSpatialStore.getState()
  // An entry counts only if its key is also among the pending geometry edits. An empty environment
  // name is taken as the global one.
  return Object.entries(pendingEditMeta).some(
    ([key, edited]) =>
      key in pendingGeometryEdits && edited.accessPath === accessPath && (edited.envName || GLOBAL_ENV) === envName,
  )
}

/** Whether the positions still mean the rows that were chosen on the map or in the grid. */
async function rowsHold(listed: ListedObject, rows: readonly number[]): Promise<boolean> {
  const checks = await Promise.all(layersOf(listed).map(({ id }) => refreshLayer(id)))
  const gridHolds = await dataViewerHoldsRows(listed.accessPath, listed.envName, rows)
  // The positions ascend from 0, so the last one decides: with 9 rows, 8 still exists and 9
  // doesn't. An object of unknown length passes this test.
  const exist = (rows.at(-1) ?? 0) < (listed.object.dim?.[0] ?? Number.POSITIVE_INFINITY)
  return exist && gridHolds && !checks.includes('replaced') && !checks.includes('refused')
}

async function checkSelection({ name, listed, rows }: ToolInput): Promise<void> {
  // Rows chosen by key don't depend on their position and need no check.
  if (!listed || !rows || rows.keyColumn || (await rowsHold(listed, rows.indices))) return
  // Cleared before the error is thrown, or the next run would meet the same outdated rows.
  useSelectionStore.getState().clearSelection(listed.accessPath, listed.envName)
  throw new Error(
    `${name} has changed in R since its rows were selected, so nothing was run. Please select them again.`,
  )
}

/** After load() sf isn't loaded yet, and dplyr would take a layer for a plain table. Reading a row loads it. */
async function loadMethods({ name, listed, meta }: ToolInput): Promise<void> {
  if (meta.isDbTbl || meta.cls === 'SpatRaster') return
  await rClient.getObjectDataFrame(name, listed?.envName ?? GLOBAL_ENV, listed?.accessPath, 0, 1)
}

/** Reads the objects of project databases into their local variables. */
async function collect(inputs: readonly ToolInput[], onlyView: boolean): Promise<void> {
  // Rows chosen by key are read by the code itself.
  const wanted = inputs.filter(({ rows }) => !rows?.keyColumn)
  // An object named in two fields is collected once. The map keeps the last of its inputs, which
  // is why the search for selected rows goes through all of `wanted`.
  for (const { name, listed, meta } of new Map(wanted.map((input) => [input.name, input])).values()) {
    const { tvikProxy, materializedAs: varName } = meta
    if (!tvikProxy || !varName) continue
    // Positions count in the whole table.
    const isWhole = !onlyView || !isStoredLayer(listed) || wanted.some((input) => input.name === name && input.rows)
    // Without a known map view the box stays undefined, and the full dataset is read.
    const bbox = isWhole ? undefined : (useSpatialStore.getState().viewBbox ?? undefined)
    const reply = await rClient.datasetCollect(tvikProxy, { varName, bbox })
    if (!reply.success) throw new Error(reply.error || 'Failed to collect proxy dataset')
    const scope = bbox ? 'current view' : 'full dataset'
    const note = `[Tvik] Collected '${tvikProxy.name}' (${scope}) into '${varName}' (${reply.nRows ?? '?'} rows).\n`
    useSessionStore.getState().addConsoleEntry('output', note)
  }
}

function showResult(output: string, opensTab: boolean): void {
  const result = outputObject(output)
  const { name, accessPath, envName } = result
  // The map keeps the keys of a database layer under an empty environment name, so both entries
  // have to go.
  for (const environment of [envName, '']) useSelectionStore.getState().clearSelection(accessPath, environment)
  // Not awaited: the run counts as finished while its layers are still being refreshed.
  for (const { id } of layersOf(result)) void refreshLayer(id)
  triggerDataViewerRefresh(accessPath, envName)
  if (!opensTab) return
  // The listing may not have the new object yet, hence the fallback class.
  const cls = objectAt(useEnvironmentStore.getState().environments, result)?.class ?? 'data.frame'
  openDataViewer(name, envName, cls, accessPath)
}

/** False when the user has called it off; throws what went wrong. */
export async function runTool(
  tool: ToolOperation,
  form: FormState,
  pipeline: ToolPipeline | null,
  onlyView: boolean,
): Promise<boolean> {
  // Taken before the first wait, so that the test further down asks the signal that was current
  // when the run began.
  const { interrupted } = rClient
  const planNow = async () => planTool(tool, form, pipeline, await currentSession(chosenObjects(tool, form.values)))
  let plan = await planNow()
  const { output } = plan
  // The output counts as well as the inputs, because staged edits may belong to an object that is
  // about to be overwritten.
  const touched = [outputObject(output), ...plan.inputs.flatMap(({ listed }) => listed ?? [])]
  if (touched.some(hasStagedEdits)) {
    if (!(await confirmStagedEdits())) return false
    // Discarding added rows moves the selection, and may end it.
    plan = await planNow()
    // With its selection gone, a tool that works in place would change its target from
    // `picked_result` to `picked` and replace the input.
    if (plan.output !== output) throw new Error('The selected rows went with the discarded edits, so nothing was run.')
  }
  // Tested on the latest plan, since planning again may bring a refusal that the first plan didn't
  // have.
  if (plan.refusal) throw new Error(plan.refusal)
  // Comes before anything is collected or executed, which the message about nothing having been
  // run relies on.
  for (const input of plan.inputs) await checkSelection(input)
  for (const input of plan.inputs) await loadMethods(input)
  await collect(plan.inputs, onlyView)
  // The steps above wait for R several times; an interruption during them must stop the tool's own
  // code.
  interrupted.throwIfAborted()
  if (plan.check) {
    // Runs behind the same prelude as the tool, so the check sees the copies of the selected rows
    // and not the whole objects.
    const checked = await rClient.execute(codeOf({ ...plan, body: plan.check }))
    if (!checked.success) throw new Error(checked.error)
  }
  await runOrThrow(guardedCodeOf(plan))
  // With an empty output name, `result` is still refreshed but no tab opens.
  showResult(output, output !== '' && tool.output !== 'raster')
  return true
}
