/*
 * Builds the R code for picking, stacking, renaming and combining the bands of rasters. The
 * expressions take their raster from the field `r` through `rr`, and `yielding` marks the whole
 * table as giving rasters. Renaming takes a second step, `amend`, because names are assigned to a
 * result that already has a variable.
 */
import { rStrings } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { ToolField, ToolValues } from '../model'
import { output, text } from './fields'
import { cols, localBlock, num } from './r-text'
import { besides, R_FIELD, raster, rr, yielding } from './raster-parts'

const band = (id: string, label: string, multi = false): ToolField => ({
  id,
  label,
  type: 'band',
  datasetField: 'r',
  multi,
})

/**
 * Used for both the output suffix and the band name, so the two agree. Blank or all spaces gives
 * `index`.
 */
const indexName = ({ name }: ToolValues) => name?.trim() || 'index'

export const bandOps = yielding('raster', [
  {
    id: 'raster-subset-bands',
    label: 'Select / Reorder Bands',
    description: 'Keep only the chosen bands, in the chosen order.',
    fields: [R_FIELD, band('bands', 'Bands', true), output('_bands', 'r')],
    // The typed order is kept, which is how reordering works: `3, 1` gives `c(3, 1)`. A blank
    // field keeps band 1.
    expression: (v, meta) => `terra::subset(${rr(v, meta)}, c(${cols(v.bands || '1').join(', ')}))`,
  },
  {
    id: 'raster-stack',
    label: 'Stack Bands',
    description: 'Combine two rasters on the same grid into one multi-band raster.',
    fields: [raster('r', 'Raster 1'), raster('r2', 'Raster 2'), output('_stack', 'r')],
    // Nothing here fits the second raster to the first, so the two must already lie on one grid.
    expression: (v, meta) => `c(${rr(v, meta)}, ${rr(v, meta, 'r2', 'raster2')})`,
  },
  {
    id: 'raster-rename-bands',
    label: 'Rename Bands',
    description: 'Assign new band names (comma-separated, one per band).',
    fields: [R_FIELD, text('names', 'New Names (comma-separated)', 'red, green, blue'), output('_renamed', 'r')],
    expression: (v, meta) => rr(v, meta),
    // A list without any name in it, such as a lone comma, falls back to `band_1`.
    amend: (out, { names }) => `names(${out}) <- ${rStrings(cols(names).length > 0 ? cols(names) : ['band_1'])}`,
  },
  {
    id: 'raster-band-index',
    label: 'Band Index (NDVI, NDWI, …)',
    description:
      'Normalized difference of two bands: (B1 − B2) / (B1 + B2). NDVI = (NIR − Red), NDWI = (Green − NIR), NDBI = (SWIR − NIR).',
    fields: [
      R_FIELD,
      band('b1', 'Band 1 (e.g. NIR for NDVI)'),
      band('b2', 'Band 2 (e.g. Red for NDVI)'),
      text('name', 'Index Name', undefined, 'ndvi'),
      output((values) => `_${indexName(values)}`, 'r'),
    ],
    expression(v, meta) {
      const r = rr(v, meta)
      // `b1` is assigned before the raster is read for the second time. If the raster itself is
      // called `b1`, the variable becomes `.b1`, or the next line would take its band from a
      // single band. `b2` comes after the last read and needs no such care.
      const b1 = besides(r, 'b1')
      return localBlock(
        `${b1} <- ${r}[[${num(v.b1, 1)}]]`,
        `b2 <- ${r}[[${num(v.b2, 2)}]]`,
        `idx <- (${b1} - b2) / (${b1} + b2)`,
        `names(idx) <- ${rStr(indexName(v))}`,
        'idx',
      )
    },
  },
])
