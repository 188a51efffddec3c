/*
 * Routes each message of the R session by its type, after checking that its data has the shape the
 * branch needs. Most branches call an action of a store or start work that nobody waits for. A
 * message whose data fails its check falls through to the last branch, where its text, if it has
 * one, is printed to the console.
 */
import { PAGE } from '@/core/r/client'
import { rName } from '@/core/r/code'
import type { EnvironmentEntry, PackageLibrary } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { isText, member } from '@/core/records'
import { dataViewerHoldsRows, triggerDataViewerRefresh } from '@/core/refresh-registry'
import { openDataViewer } from '@/core/stores/editor'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import { useSessionStore } from '@/core/stores/session'
import { useSelectionStore } from '@/layers/selection-store'
import { isPlotStored } from '@/plots/history'
import { showWidget, usePlottingStore } from '@/plots/store'
import { renewInvalidatedRaster } from '@/styling/raster-layers'

/**
 * Looks at the name alone; the other fields are taken on trust from the sender.
 */
const isEnvironment = (data: unknown): data is EnvironmentEntry => isText(member(data, 'name'))
const isViewed = (data: unknown): data is { name: string; env: string; class: string } =>
  ['name', 'env', 'class'].every((field) => isText(member(data, field)))
const hasLibraries = (data: unknown): data is { libraries: PackageLibrary[] } =>
  Array.isArray(member(data, 'libraries'))

/** The tab may have been open, with older rows. It reloads itself when other ones are at the selected places by now. */
async function reloadViewer(accessPath: string, envName: string) {
  const selected = useSelectionStore.getState().getSelection(accessPath, envName)
  // With nothing selected there are no row positions to protect, so the reload follows at once.
  const isSame = selected.length === 0 || (await dataViewerHoldsRows(accessPath, envName, selected))
  if (isSame) triggerDataViewerRefresh(accessPath, envName)
}

/** Hands a message of the R session to the store it concerns. Whatever else carries text goes to the console. */
export function dispatchMessage(type: string, text: string, data: unknown): void {
  // Read ahead of the chain, so that the type checks below can narrow them to text.
  const widgetId = member(data, 'id')
  const layerId = member(data, 'layerId')

  if (type === 'install_complete') {
    void usePackagesStore.getState().refreshPackages()
  } else if (type === 'plot' && isText(data)) {
    // Leaves out the pop-out window as well as the plot store.
    if (isPlotStored()) return
    usePlottingStore.getState().addPlot(data)
    void desktopBridge.plot.updatePopout(data)
  } else if (type === 'env' && isEnvironment(data)) {
    useEnvironmentStore.getState().mergeEnvironment(data)
  } else if (type === 'packages' && hasLibraries(data)) {
    usePackagesStore.getState().setLibraries(data.libraries)
  } else if (type === 'widget' && isText(widgetId)) {
    showWidget(widgetId)
  } else if (type === 'view' && isViewed(data)) {
    openDataViewer(data.name, data.env, data.class, rName(data.name))
    // Runs after the tab was opened, and with the same access path, by which the selection and the
    // refresh find the viewer.
    void reloadViewer(rName(data.name), data.env)
  } else if (type === 'raster_layer_invalidated' && isText(layerId)) {
    // Not awaited, so later messages don't queue behind the renewal.
    void renewInvalidatedRaster(layerId)
  } else if (type === 'failure') {
    // Whoever has sent the code from this page gets the reply.
    if (member(data, 'page') !== PAGE) consoleError(text)
  } else if (text !== '') {
    // Only a literal true counts; a missing or different value starts a new line. Types without a
    // branch of their own, such as stdout, are appended as output, and stderr as an error.
    const continuesLine = member(data, 'continuesLine') === true
    useSessionStore.getState().appendOutput(type === 'stderr' ? 'error' : 'output', text, continuesLine)
  }
}
