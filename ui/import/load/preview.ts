/*
 * Translates between the form and the preview route: the options become a request, and each
 * reported column becomes an editable one.
 */
import { COLUMN_TYPES, type ColumnType } from '@/core/column-types'
import type { ColumnInfo, DataPreviewOptions } from '@/core/r/protocol'
import { type LoadFormat, type LoadOptions, naList } from './formats'
import type { LoadColumn } from './load-code'

/** Everything that decides which table the load will read. */
export function previewRequest(filePath: string, format: LoadFormat, options: LoadOptions): DataPreviewOptions {
  // An empty sheet or typed layer is sent as undefined, but a layer chosen from the list is sent
  // even if its name is empty.
  return {
    file_path: filePath,
    format,
    sheet: options.sheet || undefined,
    skip: options.skipRows,
    header: options.hasHeader,
    sep: options.delimiter,
    encoding: options.encoding,
    na_strings: naList(options.naStrings),
    layer: options.isLayerChosen ? options.layerName : options.layerName.trim() || undefined,
  }
}

export const mapRTypeToColumn = (type: string): ColumnType =>
  COLUMN_TYPES.find((known) => known === type) ?? 'character'

export function loadColumn({ name, type: reported }: ColumnInfo): LoadColumn {
  const type = mapRTypeToColumn(reported)
  // Both types start equal, so the script converts nothing until the user changes one.
  return { name, type, originalType: type, formula: '', include: true, isGeometry: reported === 'sf' }
}
