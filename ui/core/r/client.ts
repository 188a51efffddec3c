import { createQueue } from '../queue'
import { useSessionStore } from '../stores/session'
import { withPowerBlock } from './power'
import type * as P from './protocol'
import { RTransport } from './transport'

const SECOND = 1000
const MINUTE = 60 * SECOND
/** For evaluations, and for whatever would report a failure although R still finishes it. */
const UNLIMITED = 0

/** R tells of a failed evaluation by a message too, for a page that took this one's place and gets no reply. */
export const PAGE = crypto.randomUUID()

const address = (name: string, envName: string, accessPath?: string) => ({
  name,
  envName,
  accessPath: accessPath || name,
})

/**
 * One method per route of the R session server. Those through `dbCall` never reject: as `settled` does for the others,
 * it makes a reply without success of a failure.
 */
export class RClient extends RTransport {
  private readonly evaluationListeners = new Set<(code: string) => void>()
  private readonly inOrder = createQueue()
  private unanswered = 0
  /** The code that R has yet to finish. */
  readonly awaited = new Set<string>()
  private nextInterrupt = new AbortController()

  // Session

  /** A busy R answers when it has finished: after hours, if the page was reloaded meanwhile. */
  health(): Promise<boolean> {
    return this.get('/health', UNLIMITED).then(
      () => true,
      () => false,
    )
  }
  initSession() {
    return this.post<P.SessionInfo>('/session/init', undefined, UNLIMITED)
  }
  sessionReset() {
    return this.change('/session/reset', {})
  }
  /** `signal` and an interrupt withdraw code that still waits for its turn; what R has begun is `interrupt`'s alone. */
  async execute(code: string, signal = this.interrupted) {
    const withdrawn = AbortSignal.any([signal, this.interrupted])
    this.awaited.add(code)
    try {
      return await this.whileComputing(() =>
        this.change<{ output: string }>('/r/execute', { code, page: PAGE }, withdrawn),
      )
    } finally {
      this.awaited.delete(code)
      for (const listener of this.evaluationListeners) listener(code)
    }
  }
  /** The window shows R as busy until the answer has come. */
  async whileComputing<T>(ask: () => Promise<T>): Promise<T> {
    const { setExecuting } = useSessionStore.getState()
    if (++this.unanswered === 1) setExecuting(true)
    try {
      return await withPowerBlock(ask)
    } finally {
      setExecuting(--this.unanswered > 0)
    }
  }
  /** Whether R code that only reads is TRUE, and what it says. What waits before it may change the answer. */
  judge(condition: string) {
    return this.change<{ holds: boolean; notes: string[] }>('/r/condition', { condition }, this.interrupted)
  }
  /** Tells of every evaluation that ended, however it ended, before its caller goes on. */
  onEvaluated(listener: (code: string) => void): () => void {
    this.evaluationListeners.add(listener)
    return () => void this.evaluationListeners.delete(listener)
  }
  /** Aborts with the next interrupt: for those who ask R something before the evaluation that the user wants. */
  get interrupted(): AbortSignal {
    return this.nextInterrupt.signal
  }
  /** What waits behind the running evaluation was meant for its whole result. Saves keep their turn. */
  interrupt(): void {
    this.nextInterrupt.abort(new Error('Not run: R was interrupted while this waited.'))
    this.nextInterrupt = new AbortController()
    void globalThis.desktopBridge?.r.interrupt()
  }

  // Plots and files

  resolvePath(path: string) {
    return this.post<{ path: string }>('/session/resolve-path', { path })
  }
  exportPlot(options: P.PlotExportOptions) {
    return this.post<{ data: string }>('/r/plot/export', options, 30 * SECOND)
  }
  /** R gives the drawing up first, and says so. */
  renderPlotPreview(code: string) {
    const until = Date.now() + 30 * SECOND
    return this.dbCall(this.post<{ data: string }>('/r/plot-preview', { code, until }, 31 * SECOND))
  }
  previewData(options: P.DataPreviewOptions) {
    return this.post<{ result: P.DataPreview }>('/data/preview', options, 30 * SECOND)
  }
  dataLayout(options: P.DataPreviewOptions) {
    return this.dbCall(this.post<{ layout: P.DelimitedLayout }>('/data/layout', options, UNLIMITED))
  }
  dataLayers(file_path: string) {
    return this.dbCall(this.post<{ names: string[]; filled: P.FileLayer[] }>('/data/layers', { file_path }, UNLIMITED))
  }
  kaggleFiles(ref: string, username: string, apiKey: string) {
    return this.post<P.KaggleFiles>('/kaggle/files', { ref, username, apiKey }, 5 * MINUTE)
  }

  // Packages

  listPackages() {
    return this.get<{ libraries: P.PackageLibrary[] }>('/packages/list', 2 * MINUTE)
  }
  loadPackage(name: string) {
    return this.change('/packages/load', { name })
  }
  unloadPackage(name: string) {
    return this.change('/packages/unload', { name })
  }
  installPackage(code: string) {
    return this.change<{ status: 'running' }>('/packages/install', { code })
  }
  getCranList() {
    return this.get<{ packages: P.CranPackage[] }>('/packages/cran-list', 30 * SECOND)
  }
  checkPackageVersion(name: string, libPath?: string) {
    return this.post<P.VersionCheck>('/packages/check-version', { name, libPath }, 30 * SECOND)
  }
  addLibraryPath(path: string) {
    return this.change<{ path: string; libPaths: string[] }>('/packages/addlibpath', { path })
  }

  // Environments

  listEnvironments() {
    return this.get<{ environments: P.EnvironmentListing }>('/env/list', 30 * SECOND)
  }
  envRemove(name: string, envName: string) {
    return this.change('/env/remove', { name, envName })
  }
  envRename(oldName: string, newName: string, envName: string) {
    return this.change('/env/rename', { oldName, newName, envName })
  }
  envCopy(name: string, fromEnv: string, toEnv: string, newName?: string) {
    return this.change('/env/copy', { name, fromEnv, toEnv, newName })
  }
  envMove(name: string, fromEnv: string, toEnv: string) {
    return this.change('/env/move', { name, fromEnv, toEnv })
  }
  envCreate(name: string, parentEnv?: string) {
    return this.change('/env/create', { name, parentEnv })
  }
  envSave(envNames: string[], filePath: string, rdataLoadedNames: string[] = [], excludeSystem = false) {
    return this.change('/env/save', { envNames, filePath, rdataLoadedNames, excludeSystem })
  }
  /** `isUnpacked`: the file is a project's, unpacked for this loading alone, and R deletes it with its folder. */
  envLoad(filePath: string, envName: string, isUnpacked = false) {
    return this.change<{ rdataLoadedNames: string[] }>('/env/load', { filePath, envName, isUnpacked })
  }

  // Objects

  getObjectFunction(name: string, envName: string, accessPath?: string) {
    return this.post<P.FunctionSource>('/object/function', address(name, envName, accessPath))
  }
  getObjectFormals(name: string, pkg?: string) {
    return this.post<{ args: P.FormalArgument[] }>('/object/formals', { name, package: pkg })
  }
  getObjectDataFrame(name: string, envName: string, accessPath?: string, offset = 0, limit = 500) {
    return this.post<P.DataFrameChunk>('/object/dataframe', { ...address(name, envName, accessPath), offset, limit })
  }
  getObjectMatrix(name: string, envName: string, accessPath?: string, offset = 0, limit = 500) {
    return this.post<P.MatrixChunk>('/object/matrix', { ...address(name, envName, accessPath), offset, limit })
  }
  getObjectVector(name: string, envName: string, accessPath?: string, offset = 0, limit = 500) {
    return this.post<P.VectorChunk>('/object/vector', { ...address(name, envName, accessPath), offset, limit })
  }

  // Spatial objects

  listSpatialObjects() {
    return this.get<{ objects: P.SpatialObjectInfo[] }>('/spatial/list', 30 * SECOND)
  }
  getSpatialGeoJSON(name: string, envName: string) {
    return this.post<P.StampedGeoJSON>('/spatial/geojson', { name, envName }, 2 * MINUTE)
  }
  /** Without features when the object is still the one that was sent with `stamp`. Waits for code that runs for long. */
  checkSpatialGeoJSON(name: string, envName: string, stamp?: string | null) {
    return this.post<P.StampedGeoJSON>('/spatial/geojson', { name, envName, stamp }, UNLIMITED)
  }
  spatialWkt(name: string, envName: string, row: number, column?: string) {
    return this.post<{ wkt: string }>('/spatial/wkt', { name, envName, row, column }, UNLIMITED)
  }
  describeGeometryColumn(accessPath: string, envName: string, column: string) {
    return this.post<P.GeometryColumnInfo>('/spatial/column', { accessPath, envName, column }, UNLIMITED)
  }
  placeGeometries(accessPath: string, envName: string, column: string, edits: P.RowGeometry[]) {
    return this.post<{ edits: P.RowGeometry[] }>('/spatial/place', { accessPath, envName, column, edits }, UNLIMITED)
  }
  recognizeRows(accessPath: string, envName: string, column: string, rows: { row: number; mark?: string }[]) {
    return this.post<{ rows: P.RecognizedRow[] }>('/spatial/rows', { accessPath, envName, column, rows }, UNLIMITED)
  }
  selectionQuery(query: P.SelectionQuery) {
    return this.post<{ rowIndices: number[] }>('/selection/query', query)
  }

  // Rasters

  rasterInfo(name: string, envName: string) {
    return this.post<P.RasterInfo>('/raster/info', { name, envName }, UNLIMITED)
  }
  rasterRegister(name: string, envName: string, symbology: P.RasterSymbologyPayload, layerId?: string) {
    return this.post<P.RasterRegistration>('/raster/register', { name, envName, layerId, symbology }, UNLIMITED)
  }
  rasterUnregister(layerId: string) {
    return this.post('/raster/unregister', { layerId })
  }
  rasterHistogram(name: string, envName: string, band: number, bins = 48) {
    return this.post<P.RasterHistogram>('/raster/histogram', { name, envName, band, bins }, 2 * MINUTE)
  }
  rasterValue(name: string, envName: string, lng: number, lat: number) {
    return this.post<P.RasterValue>('/raster/value', { name, envName, lng, lat }, 30 * SECOND)
  }

  // Help. A blank query and a package without vignettes are answered without `result`.

  searchHelp(query: string, limit = 20) {
    return this.post<{ result?: { results: P.HelpSearchHit[] } }>('/help/search', { query, limit }, 15 * SECOND)
  }
  getHelpDoc(topic: string, pkg?: string | null) {
    return this.post<{ result: P.HelpDoc }>('/help/doc', { topic, package: pkg ?? null }, 15 * SECOND)
  }
  getPackageInfo(pkg: string) {
    return this.post<{ result: P.PackageOverview }>('/help/package', { package: pkg }, 10 * SECOND)
  }
  getVignettes(pkg: string) {
    return this.post<{ result?: { vignettes: P.Vignette[] } }>('/help/vignettes', { package: pkg }, 10 * SECOND)
  }
  getVignetteContent(pkg: string, name: string) {
    return this.post<{ result: { html: string; name: string } }>('/help/vignette', { package: pkg, name }, 10 * SECOND)
  }

  // Project databases

  dbCreate(filePath: string) {
    return this.dbCall(this.change('/db/create', { filePath }))
  }
  dbOpen(filePath: string) {
    return this.dbCall(this.change<{ handle: string; objects: P.DatabaseObject[] }>('/db/open', { filePath }))
  }
  dbClose(handle: string) {
    return this.dbCall(this.change('/db/close', { handle }))
  }
  dbProxies() {
    return this.dbCall(this.get<{ proxies: P.ProxyRecord[] }>('/db/proxies', UNLIMITED))
  }
  dbReconnect(databases: P.DatabaseBinding[]) {
    type Reconnected = { handles: Record<string, string>; errors: string[] }
    return this.dbCall(this.change<Reconnected>('/db/reconnect', { databases }))
  }
  dbListObjects(handle: string) {
    return this.dbCall(this.post<{ objects: P.DatabaseObject[] }>('/db/list-objects', { handle }, UNLIMITED))
  }
  dbDeleteObject(handle: string, name: string) {
    return this.dbCall(this.change('/db/delete-object', { handle, name }))
  }
  dbConnectObject(handle: string, name: string, varName: string, mode: 'connect' | 'load') {
    return this.dbCall(this.change<{ code: string }>('/db/connect-object', { handle, name, varName, mode }))
  }
  dbPreviewObject(handle: string, name: string, n = 100) {
    return this.dbCall(this.post<P.DatabaseRows | { message: string }>('/db/preview-object', { handle, name, n }))
  }
  dbImportObject(handle: string, sourceVarName: string, targetName: string, notes?: string) {
    return this.dbCall(this.change('/db/import-object', { handle, sourceVarName, targetName, notes }))
  }
  dbPreviewTbl(varName: string, n = 100) {
    return this.dbCall(this.post<P.QueryRows>('/db/preview-tbl', { varName, n }))
  }
  dbRecents() {
    return this.dbCall(this.get<{ files: string[] }>('/db/recents'))
  }
  dbRecentsAdd(filePath: string) {
    return this.dbCall(this.post('/db/recents-add', { filePath }))
  }

  // Datasets: the objects of a project database, read and edited in place

  datasetPreview(ref: P.DatasetRef, options: { offset?: number; limit?: number } = {}) {
    return this.dataset<P.DatasetChunk>('preview', ref, options)
  }
  datasetUpdateCell(ref: P.DatasetRef, rowId: number, column: string, value: P.DatabaseCell) {
    return this.editDataset('update-cell', ref, { rowId, column, value })
  }
  datasetAddColumn(ref: P.DatasetRef, newColumn: string, formula: string) {
    return this.editDataset<{ used_pushdown: boolean }>('add-column', ref, { newColumn, formula })
  }
  datasetDeleteRows(ref: P.DatasetRef, rowIds: number[]) {
    return this.editDataset('delete-rows', ref, { rowIds })
  }
  datasetRenameColumn(ref: P.DatasetRef, oldName: string, newName: string) {
    return this.editDataset('rename-column', ref, { oldName, newName })
  }
  datasetDeleteColumn(ref: P.DatasetRef, column: string) {
    return this.editDataset('delete-column', ref, { column })
  }
  datasetSpatialTile(ref: P.DatasetRef, options: { bbox: P.Bbox; zoom: number; limit: number }) {
    return this.dataset<P.DatasetTile>('spatial-tile', ref, options)
  }
  datasetUpdateGeometry(ref: P.DatasetRef, edits: P.GeometryEdit[]) {
    return this.editDataset<{ applied: number }>('update-geometry', ref, { edits })
  }
  datasetRowWkt(ref: P.DatasetRef, rowId: number) {
    return this.dataset<{ wkt: string | null; hasCurve: boolean }>('row-wkt', ref, { rowId }, UNLIMITED)
  }
  datasetHasZM(ref: P.DatasetRef) {
    return this.dataset<{ hasZM: boolean; projected: boolean }>('has-zm', ref, {}, UNLIMITED)
  }
  datasetCollect(ref: P.DatasetRef, options: { varName?: string; bbox?: P.Bbox } = {}) {
    return this.dataset<{ nRows?: number; varName?: string; kind?: 'raster' }>('collect', ref, options, UNLIMITED)
  }
  datasetBbox(ref: P.DatasetRef) {
    return this.dataset<{ bbox: P.Bbox | null; crs: string | null }>('bbox', ref, {})
  }

  /**
   * What changes or saves the session reaches R in the order in which it was asked for: requests sent side by side
   * could overtake one another. It is meant for the R that runs now, and fails when that one is replaced.
   */
  private change<Fields = object>(url: string, data: object, withdrawn?: AbortSignal) {
    const { processReplaced } = this
    return this.inOrder(() => {
      withdrawn?.throwIfAborted()
      return this.post<Fields>(url, data, UNLIMITED, processReplaced)
    })
  }

  private editDataset<Fields = object>(operation: string, ref: P.DatasetRef, fields: object) {
    return this.dbCall(this.change<Fields>(`/dataset/${operation}`, { ...ref, ...fields }))
  }

  private dataset<Fields = object>(operation: string, ref: P.DatasetRef, fields: object, timeout?: number) {
    return this.dbCall(this.post<Fields>(`/dataset/${operation}`, { ...ref, ...fields }, timeout))
  }
}

export const rClient = new RClient()
