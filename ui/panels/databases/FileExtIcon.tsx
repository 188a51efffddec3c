/*
 * Picks an icon and a colour for a file by the extension of its name, from a table of known
 * formats, with a muted plain file for the rest.
 */
import {
  Database,
  File,
  FileBox,
  FileBraces,
  FileChartColumn,
  FileCode,
  FileSpreadsheet,
  FileText,
  Image,
  Layers,
  type LucideIcon,
  Map as MapIcon,
  Sheet,
} from 'lucide-react'
import { cn } from '@/core/components/cn'
import { getExt } from '@/core/paths'

/**
 * Extensions are written in lower case without the dot and have to equal what getExt returns. The
 * first row that lists one wins.
 */
const EXT_TABLE: [extensions: string[], icon: LucideIcon, color: string][] = [
  [['csv', 'tsv', 'tab'], FileSpreadsheet, 'text-success'],
  [['txt'], FileText, 'text-muted'],
  [['xlsx', 'xls', 'ods'], Sheet, 'text-success'],
  [['json'], FileBraces, 'text-accent'],
  [['parquet', 'feather'], FileBox, 'text-accent'],
  [['sas7bdat', 'sav', 'dta'], FileChartColumn, 'text-muted'],
  [['geojson', 'shp', 'gpkg', 'kml', 'kmz', 'gml', 'gpx', 'fgb', 'dxf'], MapIcon, 'text-accent'],
  [['tif', 'tiff', 'img', 'grd', 'nc'], Layers, 'text-accent'],
  [['png', 'jpg', 'jpeg', 'gif', 'bmp', 'webp'], Image, 'text-muted'],
  [['pdf'], FileText, 'text-error'],
  [['r', 'rmd', 'qmd'], FileCode, 'text-accent'],
  [['tvik'], Database, 'text-accent'],
]

export function FileExtIcon({ name, className }: { name: string; className?: string }) {
  // An unknown extension yields an empty array, so both defaults apply. The leading comma skips
  // the extension list.
  const [, Icon = File, color = 'text-muted'] = EXT_TABLE.find(([known]) => known.includes(getExt(name))) ?? []
  return <Icon className={cn('size-3', color, className)} />
}
