/*
 * Gathers the tools of all operation modules into the categories of the toolbox, and flattens them
 * into one list for uses that don't go by category.
 */
import { listTools, type ToolCategory } from '../model'
import { aggregateOps } from './aggregate'
import { spatialGeosOps } from './geos'
import { joinsOps } from './joins'
import { bandOps } from './raster-bands'
import { conversionOps } from './raster-conversion'
import { processingOps } from './raster-processing'
import { rasterVectorOps } from './raster-vector'
import { spatialSfOps } from './sf'
import { tableOps } from './table'
import { typeStringOps } from './type-string'

/**
 * Four modules share one category; their tools appear in this order.
 */
const rasterOps = [...processingOps, ...bandOps, ...rasterVectorOps, ...conversionOps]

export const CATEGORIES: readonly ToolCategory[] = [
  { id: 'table', label: 'Table Operations', tools: tableOps },
  { id: 'joins', label: 'Joins & Combine', tools: joinsOps },
  { id: 'aggregate', label: 'Aggregate & Reshape', tools: aggregateOps },
  { id: 'typestring', label: 'Type & String', tools: typeStringOps },
  { id: 'spatial-sf', label: 'Spatial — sf', tools: spatialSfOps },
  { id: 'spatial-geos', label: 'Spatial — geos', tools: spatialGeosOps },
  { id: 'spatial-raster', label: 'Spatial — Raster', tools: rasterOps },
]

/**
 * Each tool here is a copy that also names its category: `count` carries the categoryId
 * `aggregate`.
 */
export const ALL_TOOLS = listTools(CATEGORIES)
