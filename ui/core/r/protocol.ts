/** What the R session server is asked and what it answers. */
import type { FeatureCollection, Geometry } from 'geojson'

/** A failed evaluation also gives what it had printed, and R's report if that names the call that failed. */
export type Failure = { success: false; error: string; report?: string; output?: string }
export type ServerResponse<Fields = object> = ({ success: true } & Fields) | Failure

export type SessionInfo = {
  systemNames: string[]
  functionsScript: string
  /** The error that ended R's start-up profile, told once. */
  profileError: string | null
  /** Where packages come from unless the user says otherwise. */
  repository: string
  /** All that R has shown so far. */
  widgets: string[]
}

/** [west, south, east, north] in EPSG:4326. */
export type Bbox = [number, number, number, number]
export type ColumnInfo = {
  name: string
  type: string
  /** In R the name is NA or no valid text, so `name` only stands for it. */
  isNameRepaired?: true
}

// Environments and objects

export type DatabaseProxy = {
  handle: string
  name: string
  kind: string
  spatialFormat: string | null
  geometryType: string | null
  geometryColumn: string | null
  pkColumn: string | null
  crs: string | null
}

export type EnvironmentObject = {
  name: string
  class: string
  size: number
  length: number | null
  /** A lazy table doesn't know its number of rows. */
  dim: (number | null)[] | null
  preview: string
  isEnvironment: boolean
  isList: boolean
  /** Present when any of its classes is "data.frame". */
  isDataFrame?: true
  /** Only where the class doesn't tell. */
  isFunction?: true
  columns?: ColumnInfo[] | null
  /** Of the tables without `columns`: layers, lazy tables and those of packages. */
  columnNames?: string[]
  tvikProxy?: DatabaseProxy
  children?: EnvironmentObject[]
}

export type EnvironmentEntry = { name: string; isSearchPath: boolean; objects: EnvironmentObject[] }
export type EnvironmentListing = EnvironmentEntry[]

/**
 * `control` holds the options with which `deparse` writes all of it; none for its defaults. `hasOwnScope` tells of a
 * function that finds its variables elsewhere than in the global environment.
 */
export type FunctionSource = { source: string; control: string[]; hasOwnScope: boolean }
export type FormalArgument = { name: string; default: string }
export type DataFrameChunk = {
  columns: ColumnInfo[]
  rows: string[][]
  totalRows: number
  /** All classes of the table, and the active geometry column of an sf object: code that changes it depends on both. */
  classes: string[]
  sfColumn: string | null
  /** For each column "nested" (a matrix or a table), "named" (geometries with names), "factor", or its `typeof`. */
  storages: string[]
}
export type MatrixChunk = { nrow: number; ncol: number; type: string; rows: string[][] }
export type VectorChunk = { values: string[]; type: string; totalLength: number }

export type SpatialObjectInfo = {
  name: string
  envName: string
  class: string
  crs: string | null
  geometryType?: string
  nFeatures?: number
  sfColumn?: string
  hasCurves?: boolean
  /** By dplyr, which the first class of an sf object doesn't tell. */
  isGrouped?: boolean
  nBands?: number
  dims?: [number, number]
  /** Has cells of terra's type "INT4U". */
  isUint32?: boolean
  /** For a raster where `terra::merge` lets missing cells win. */
  mergesGaps?: boolean
}

/** A geometry column with the table around it, or a bare vector of geometries. */
export type GeometryColumnInfo = {
  isTable: boolean
  classes: string[]
  columns: (ColumnInfo & { storage: string })[]
  sfColumn: string | null
  totalRows: number
  /** The column's first class, such as "sfc_POLYGON" or "geos_geometry". */
  type: string
  storage: string
  hasZM: boolean
  projected: boolean
}

export type RowGeometry = { row: number; wkt: string }

/** A row with what R knows it by. It is "swapped" when another row of equal geometry has taken its place. */
export type RecognizedRow = { row: number; mark: string | null; state: 'same' | 'reshaped' | 'swapped' | 'gone' }

export type SelectionQuery = { code: string; sourceName: string; sourceEnv: string }

// Packages and help

export type PackageInfo = { name: string; version: string; loaded: boolean; isBase: boolean }
export type PackageLibrary = { path: string; packages: PackageInfo[] }
export type CranPackage = { name: string; title: string | null }
export type VersionCheck = { installed: string | null; cran: string | null; upToDate: boolean }

export type HelpSearchHit = {
  name: string
  package: string | null
  title?: string
  type: string
  source: 'loaded' | 'index'
}
export type HelpDoc = { html: string; topic: string; package: string; examples: string }
export type PackageOverview = {
  package: string
  title: string
  version: string
  description: string
  functions: string[]
}
export type Vignette = { name: string; title: string }

// Files and plots

export type DataPreviewOptions = {
  file_path: string
  format: string
  sheet?: string
  skip?: number
  header?: boolean
  sep?: string
  encoding?: string
  na_strings?: string[]
  layer?: string
}
export type DataPreview = { columns: ColumnInfo[]; is_spatial: boolean; sheet_names: string[] }
/** The arguments that `read.csv` needs for a file. Those that are missing stay as the form has them. */
export type DelimitedLayout = {
  /** Empty where several blanks in a row align the columns. */
  sep?: string
  quote?: string
  header?: boolean
  skip?: number
  blank_lines_skip?: boolean
  col_names?: string[]
  col_classes?: Record<string, string>
  /** The columns with numbers like 1.234,5. */
  thousands?: string[]
  /** What to tell the user of a file that isn't in UTF-8. */
  encoding_advice?: string
}
/** A layer of a vector file. `rows` is null where R would have to read the whole file to count them. */
export type FileLayer = { name: string; rows: number | null }
export type KaggleFiles = { files: { name: string; totalBytes: number }[]; zipPath: string }

export type PlotFormat = 'png' | 'jpg' | 'pdf'
export type PlotExportOptions = { format: PlotFormat; widthPx: number; heightPx: number; dpi: number }

// Project databases

export type DatabaseObject = {
  name: string
  kind: string
  geometry_type: string | null
  crs: string | null
  n_rows: number | null
  size_bytes: number | null
  notes: string | null
  r_class: string | null
  pk_column: string | null
  geometry_column: string | null
  bbox: Bbox | null
  spatial_format: string | null
  has_spatial_index: boolean | null
  editable: boolean | null
}

/** An edit that says when the table it is meant for was stored is refused if it has been overwritten since. */
export type DatasetRef = { handle: string; name: string; storedAt?: string }
/** `inProject` is the place of a file below its project's folder, by which it is found after both were moved. */
export type DatabaseBinding = { filePath: string; inProject?: string; proxies: { varName: string; name: string }[] }
export type ProxyRecord = { filePath: string | null; inProject?: string; varName: string; name: string }

export type DatabaseCell = string | number | boolean | null
export type DatabaseRows = { columns: ColumnInfo[]; rows: DatabaseCell[][] }
/** The first rows of a query; `sfColumn` is the first column that holds geometries in the database. */
export type QueryRows = DatabaseRows & { sfColumn: string | null }
export type DatasetChunk = DatabaseRows & { totalRows: number; pkColumn: string; storedAt: string }
/** `hasCurves`: the table keeps exact curves, in this box or elsewhere. */
export type DatasetTile = { geojson: FeatureCollection<Geometry | null>; truncated: boolean; hasCurves?: boolean }
export type GeometryEdit = { rowId: number; wkt: string; wktTrue?: string }

// Rasters

export type RasterCategory = { value: number; label: string; color: string }

export type RasterBandStats = {
  index: number
  name: string
  min: number
  max: number
  mean: number
  sd: number
  q02: number
  q98: number
  categorical: boolean
  levels?: RasterCategory[] | null
  /** R doesn't take its cells for numbers but for classes, for the colours of a table, or for TRUE and FALSE. */
  coded?: true
  /** 1, 2 or 3 on the red, green and blue band of a picture. */
  channel?: number
}

export type RasterStretch = {
  type: 'minmax' | 'percent' | 'stddev' | 'custom'
  pLow: number
  pHigh: number
  nStd: number
  min?: number[]
  max?: number[]
}

export type RasterSymbology = {
  mode: 'singleband' | 'rgb' | 'categorical'
  /** Band numbers count from 1. */
  bands: number[]
  stretch: RasterStretch
  ramp: string
  invertRamp: boolean
  resampling: 'nearest' | 'bilinear'
  nodataTransparent: boolean
  categories?: RasterCategory[]
}

/** The server knows no ramp names: it gets the ramp as colour stops. */
export type RasterSymbologyPayload = Omit<RasterSymbology, 'ramp' | 'invertRamp'> & {
  colormap?: { position: number; color: string }[]
}

/** `stamp` names the state of the object that the features were made from. */
export type StampedGeoJSON = { geojson?: string; stamp: string | null }

export type RasterInfo = {
  /** An object of the raster package, which map scripts have to convert. */
  isOld?: boolean
  bands: RasterBandStats[]
  nbands: number
  nrow: number
  ncol: number
  resolution: [number, number]
  dtype: string
  crs: string | null
  extent4326: Bbox | null
  nodata: number | null
  approx: boolean
}

export type RasterRegistration = {
  layerId: string
  version: number
  tileUrl: string
  bounds4326: Bbox | null
  minzoom: number
  maxzoom: number
  bands: RasterBandStats[]
  nbands: number
  stretch: { lo: number[]; hi: number[] }
}

export type RasterHistogram = { breaks: number[]; counts: number[] }
export type RasterValue = { bands: { name: string; value: string | null }[] }
