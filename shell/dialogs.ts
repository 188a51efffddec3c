/*
 * Answers the requests of the bridge's `dialog` group, and the search for an Rscript, by
 * describing a dialog to `platform.showDialog` and returning its promise. The file types are
 * constants made with `filter`, and `open` and `save` add what the dialogs of their kind share.
 * Nothing here reads or writes the chosen file.
 */
import type { BridgeHandlers } from './bridge/contract'
import type { DesktopPlatform, FileFilter } from './platform/platform'

/**
 * Extensions are written without dots and with single spaces between them: 'jpg jpeg' becomes
 * `['jpg', 'jpeg']`.
 */
const filter = (name: string, extensions: string): FileFilter => ({ name, extensions: extensions.split(' ') })

const ALL_FILES = filter('All Files', '*')
const PROJECT = filter('Tervik Project', 'tervikproj')

const VECTOR = 'shp gpkg kml kmz gml dxf gpx fgb'
const RASTER = 'tif tiff img vrt asc nc jp2 grd hgt dem'
const DATA_FILTERS = [
  filter(
    'All Supported',
    `csv tsv tab txt xlsx xls ods json geojson parquet feather sas7bdat sav dta ${VECTOR} ${RASTER}`,
  ),
  filter('Tabular', 'csv tsv tab txt xlsx xls ods json parquet feather sas7bdat sav dta'),
  filter('Spatial (vector)', `geojson json ${VECTOR}`),
  filter('Raster', RASTER),
]

/**
 * The keys are the format names that the page sends, not the extensions: 'r' offers both `R` and
 * `r`.
 */
const EXPORT_FILTERS = new Map([
  ['csv', filter('CSV', 'csv')],
  ['txt', filter('Text', 'txt')],
  ['xlsx', filter('Excel', 'xlsx')],
  ['r', filter('R Script', 'R r')],
])

const PLOT_FILTERS = new Map([
  ['png', filter('PNG Image', 'png')],
  ['jpg', filter('JPEG Image', 'jpg jpeg')],
  ['pdf', filter('PDF Document', 'pdf')],
])

/**
 * 'csv' leads to CSV followed by All Files; a format missing from its map gives undefined and so
 * All Files alone.
 */
const orAllFiles = (first: FileFilter | undefined) => (first ? [first, ALL_FILES] : [ALL_FILES])

export function dialogHandlers(platform: DesktopPlatform): BridgeHandlers['dialog'] {
  // Adds `ALL_FILES` itself, at the end, whereas `save` shows just the filters it is given:
  // `saveRData` offers a single type.
  const open = (title: string, ...filters: FileFilter[]) =>
    platform.showDialog({ kind: 'open-file', title, filters: [...filters, ALL_FILES] })
  const save = (title: string, filters: FileFilter[], proposedName?: string) =>
    platform.showDialog({ kind: 'save', title, filters, proposedName, canCreateFolders: true })

  return {
    openFile: () => open('Open R Script', filter('R Scripts', 'R r')),
    saveFile: () => save('Save R Script', [filter('R Scripts', 'R'), ALL_FILES]),
    openRData: () => open('Open R Data', filter('R Data', 'RData rdata rda')),
    saveRData: () => save('Save R Data', [filter('R Data', 'RData')]),
    openPackageFile: () => open('Select R Package File', filter('R Package Files', 'gz zip tgz')),
    openDirectory: (title) =>
      platform.showDialog({ kind: 'open-folder', title: title || 'Select Folder', canCreateFolders: true }),
    openDataFile: () => open('Load Data File', ...DATA_FILTERS),
    openTvik: () => open('Open .Tvik Database', filter('Tervik Databases', 'Tvik')),
    openWorkspaceFolder: () => platform.showDialog({ kind: 'open-folder', title: 'Choose Workspace Folder' }),
    saveExportFile: (format) => save('Export', orAllFiles(EXPORT_FILTERS.get(format))),
    savePlot: (format) => save('Export Plot', orAllFiles(PLOT_FILTERS.get(format))),
    openProject: () => open('Open Tervik Project', PROJECT),
    // The name is expected without its extension: 'study' is proposed as 'study.tervikproj'.
    // Without a name nothing is proposed.
    saveProject: (name) => save('Save Tervik Project', [PROJECT], name ? `${name}.tervikproj` : undefined),
  }
}

export function browseRscript(platform: DesktopPlatform): Promise<string | null> {
  // Only on Windows does the executable have an extension to filter by; elsewhere all files are
  // shown.
  const filters = orAllFiles(platform.system === 'win32' ? filter('Rscript', 'exe') : undefined)
  return platform.showDialog({ kind: 'open-file', title: 'Select Rscript Executable', filters })
}
