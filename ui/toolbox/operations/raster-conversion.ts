/*
 * Builds the R code that moves data between rasters, tables and files. The tools give tables or
 * rasters, so each entry states its own `output`. Rasters are referred to through `rr`; the data
 * frame goes through `dsRef`, which reads a database table into memory first.
 */
import { call } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { ToolOperation } from '../model'
import { dataset, output, select, text } from './fields'
import { dsRef } from './r-text'
import { R_FIELD, rr, terraCrs } from './raster-parts'

export const conversionOps: readonly ToolOperation[] = [
  {
    id: 'raster-to-df',
    label: 'Raster to Data Frame',
    description: 'One row per non-NA cell with x/y coordinates and band values.',
    output: 'table',
    fields: [R_FIELD, output('_df', 'r')],
    // With several bands, `na.rm = TRUE` drops a cell that is NA in just one of them.
    expression: (v, meta) => `as.data.frame(${rr(v, meta)}, xy = TRUE, na.rm = TRUE)`,
  },
  {
    id: 'raster-from-xyz',
    label: 'XYZ Data Frame to Raster',
    description: 'Build a raster from a data frame whose first columns are x, y, value(s) on a regular grid.',
    output: 'raster',
    fields: [
      dataset('df', 'Data Frame'),
      text('crs', 'CRS (EPSG code or CRS string)', 'e.g. 4326', '4326'),
      output('_raster', 'df'),
    ],
    // `terraCrs` puts `EPSG:` before bare digits and leaves other text alone: `4326` becomes
    // `"EPSG:4326"`, and `EPSG:3857` stays. The columns are taken by position, x and y first.
    expression: (v, meta) => `terra::rast(${dsRef(v, meta, 'df', 'df')}, type = "xyz", crs = ${terraCrs(v.crs)})`,
  },
  {
    id: 'raster-global-stats',
    label: 'Global Statistics',
    description: 'Whole-raster statistics per band (mean, min, max, sum, sd).',
    output: 'table',
    fields: [R_FIELD, output('_stats', 'r')],
    // Old terra takes one statistic at a time.
    expression: (v, meta) =>
      `do.call(cbind, lapply(c("mean", "min", "max", "sum", "sd"), terra::global, x = ${rr(v, meta)}, na.rm = TRUE))`,
  },
  {
    id: 'raster-freq',
    label: 'Cell Value Frequency',
    description: 'Count how many cells hold each value (categorical/integer rasters).',
    output: 'table',
    fields: [R_FIELD, output('_freq', 'r')],
    // The wrapper makes the result a data frame, as the declared table output needs, even where
    // `freq` gives a matrix.
    expression: (v, meta) => `as.data.frame(terra::freq(${rr(v, meta)}))`,
  },
  {
    id: 'raster-write',
    label: 'Export Raster to File',
    description: 'Write the raster to disk as a GeoTIFF or Cloud-Optimized GeoTIFF (COG).',
    output: 'raster',
    fields: [
      R_FIELD,
      text('path', 'Output File Path', '/path/to/output.tif'),
      select('format', 'Format', { gtiff: 'GeoTIFF (DEFLATE)', cog: 'Cloud-Optimized GeoTIFF' }),
      output('_written', 'r'),
    ],
    // A blank path gives `output.tif`, which R resolves against its working directory. The file
    // type is named for COG alone.
    expression: (v, meta) =>
      call('tervik_write_raster', rr(v, meta), rStr(v.path || 'output.tif'), v.format === 'cog' && 'filetype = "COG"'),
  },
]
