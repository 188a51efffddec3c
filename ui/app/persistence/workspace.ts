/** The working state besides the code tabs. Its four files bring it back after a reload; a quit deletes them. */

import { debouncer } from '@/core/debouncer'
import { endAll } from '@/core/end-all'
import { createJsonFileStore, isJsonObject } from '@/core/json-file'
import { isAccessPath, qualifiedPath, rEnvironment } from '@/core/r/code'
import { currentPosition, goOnFrom } from '@/core/r/message-order'
import { wsClient } from '@/core/r/socket'
import { elements, isText, member } from '@/core/records'
import { type EditorTab, isCodeTab, useEditorStore } from '@/core/stores/editor'
import { flushConsole, useSessionStore } from '@/core/stores/session'
import { type SpatialState, useSpatialStore } from '@/layers/spatial-store'
import { withoutEdits } from '@/layers/staged-edits'
import type { SpatialLayer } from '@/layers/types'
import { savePlots } from '@/plots/history'
import { applyConsoleSnapshot, buildConsoleSnapshot, type ConsoleSnapshot } from './console-snapshot'
import { storedTabs } from './stored-tabs'

const SPATIAL_UI_FIELDS = [
  'selectedLayerId',
  'viewState',
  'viewBbox',
  'isOpen',
  'showLegend',
  'showNorthArrow',
  'legendSettings',
  'northArrowSettings',
] as const

/** For these, null is a value: nothing selected, no extent known. */
const NULLABLE_FIELDS: readonly string[] = ['selectedLayerId', 'viewBbox']

export type SpatialUiState = Partial<Pick<SpatialState, (typeof SPATIAL_UI_FIELDS)[number]>>

export type WorkspaceData = {
  layers: SpatialLayer[]
  spatialUi: SpatialUiState
  console: ConsoleSnapshot
  objectTabs: EditorTab[]
}

function spatialUiOf(source: unknown): SpatialUiState {
  const fields = SPATIAL_UI_FIELDS.map((field) => [field, member(source, field)] as const)
  return Object.fromEntries(
    fields.filter(([field, value]) => (value === null ? NULLABLE_FIELDS.includes(field) : value !== undefined)),
  )
}

/** Staged edits are not stored, and a restored layer must not show them as if they had been saved. */
function currentLayers(): SpatialLayer[] {
  const { layers, pendingGeometryEdits } = useSpatialStore.getState()
  return layers.map((layer) => withoutEdits(layer, pendingGeometryEdits[layer.id]))
}

const currentSpatialUi = () => spatialUiOf(useSpatialStore.getState())
const currentObjectTabs = () => useEditorStore.getState().tabs.filter((tab) => !isCodeTab(tab))

export function buildWorkspaceData(): WorkspaceData {
  return {
    layers: currentLayers(),
    spatialUi: currentSpatialUi(),
    console: buildConsoleSnapshot(),
    objectTabs: currentObjectTabs(),
  }
}

// A bundle may come from anyone, and these fields enter R code as they stand.
const isSafeEnvName = (envName: unknown) => isText(envName) && isAccessPath(rEnvironment(envName))

function isSafeTab({ accessPath, objectName, envName }: EditorTab): boolean {
  const [path, env] = [accessPath || objectName, envName ?? '']
  return isText(path) && isAccessPath(path) && isSafeEnvName(env) && isAccessPath(qualifiedPath(path, env))
}

const isLayer = (value: unknown): value is SpatialLayer =>
  isJsonObject(value) && isText(value.id) && isText(value.name) && Array.isArray(member(value, 'geojson', 'features'))

/** Applies a stored `WorkspaceData`, any member of which may be missing. */
export function applyWorkspaceData(stored: unknown): void {
  const layers = elements(member(stored, 'layers'))
    .filter(isLayer)
    .filter(({ envName }) => isSafeEnvName(envName ?? ''))
  if (layers.length > 0) useSpatialStore.setState({ layers, isOpen: true, ...spatialUiOf(member(stored, 'spatialUi')) })
  applyConsoleSnapshot(member(stored, 'console'))
  useEditorStore.getState().appendRestoredObjectTabs(storedTabs(member(stored, 'objectTabs')).filter(isSafeTab))
}

/** The content is built only after the quiet time: layers can be large. */
function workspaceFile(name: string, quietMs: number, content: () => unknown) {
  const { read, write } = createJsonFileStore(name, 'Workspace')
  return { read, ...debouncer(() => write(content()), quietMs) }
}

const layersFile = workspaceFile('spatial-layers.json', 1500, () => ({ layers: currentLayers() }))
const spatialUiFile = workspaceFile('spatial-ui.json', 1000, currentSpatialUi)
const objectTabsFile = workspaceFile('object-tabs.json', 1000, () => ({ tabs: currentObjectTabs() }))

const consoleStore = createJsonFileStore('console.json', 'Workspace')

/** Until then the file is the only copy of what it holds. */
let wasConsoleRead = false

/** With the last message that it shows: see message-order.ts. */
async function saveConsole(): Promise<void> {
  if (!wasConsoleRead) return
  flushConsole()
  const content = { ...buildConsoleSnapshot(), position: currentPosition() }
  try {
    await savePlots()
    await consoleStore.writeOrThrow(content)
    wsClient.confirm(content.position)
  } catch (failure) {
    console.warn('[Workspace] Failed to save:', failure)
  }
}

const consoleFile = { read: consoleStore.read, ...debouncer(saveConsole, 2000) }
/** R can't repeat what was typed, as it can its own lines. Yet its answer should come first. */
const typedInput = debouncer(saveConsole, 200)

export async function loadWorkspace(): Promise<void> {
  const [{ layers }, spatialUi, console, { tabs }] = await Promise.all([
    layersFile.read(),
    spatialUiFile.read(),
    consoleFile.read(),
    objectTabsFile.read(),
  ])
  wasConsoleRead = true
  goOnFrom(console.position)
  applyWorkspaceData({ layers, spatialUi, console, objectTabs: tabs })
}

export function setupWorkspaceAutosave(): () => void {
  return endAll(
    useSpatialStore.subscribe((now, before) => {
      if (now.layers !== before.layers || now.pendingGeometryEdits !== before.pendingGeometryEdits) layersFile.trigger()
      if (SPATIAL_UI_FIELDS.some((field) => now[field] !== before[field])) spatialUiFile.trigger()
    }),
    useSessionStore.subscribe((now, before) => {
      if (now.consoleInputHistory !== before.consoleInputHistory) typedInput.trigger()
      else if (now.consoleHistory !== before.consoleHistory) consoleFile.trigger()
    }),
    useEditorStore.subscribe((now, before) => now.tabs !== before.tabs && objectTabsFile.trigger()),
    ...[layersFile, spatialUiFile, consoleFile, typedInput, objectTabsFile].map(({ cancel }) => cancel),
  )
}
