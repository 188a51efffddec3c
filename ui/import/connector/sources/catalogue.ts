/*
 * Gathers the curated sources of each topic and the few defined here into one list, then filters
 * and groups that list for display. The order of categories comes from CATEGORIES, and the order
 * within a category from the list itself. Whether a source is spatial is read from its R package,
 * not from its datasets.
 */
import { CENSUS_SOURCES } from './census'
import { CATEGORIES, type DataSource } from './definition'
import { ECONOMY_SOURCES } from './economy'
import { ENVIRONMENT_SOURCES } from './environment'
import { GEOSPATIAL_SOURCES } from './geospatial'

/**
 * The constant assertion keeps the category and the dynamic type as literals; widened to plain
 * strings, they would not fit DataSource once spread.
 */
const SOCRATA_PORTAL = {
  category: 'Open Data Portals',
  rPackage: 'RSocrata',
  requiresKey: 'socrata',
  datasets: [],
  dynamicType: 'socrata',
} as const

export const SOURCES: readonly DataSource[] = [
  {
    id: 'kaggle',
    label: 'Kaggle',
    category: 'External Platforms',
    description: '600,000+ public datasets across ML, science, finance, health, climate, and more',
    rPackage: 'httr2',
    requiresKey: 'kaggle',
    datasets: [],
    dynamicType: 'kaggle',
  },
  ...CENSUS_SOURCES,
  ...ENVIRONMENT_SOURCES,
  ...ECONOMY_SOURCES,
  ...GEOSPATIAL_SOURCES,
  {
    ...SOCRATA_PORTAL,
    id: 'nyc_opendata',
    label: 'NYC Open Data',
    description:
      'City of New York open data portal — thousands of datasets on city services, infrastructure, demographics, and more',
    dynamicDomain: 'data.cityofnewyork.us',
  },
  {
    ...SOCRATA_PORTAL,
    id: 'chicago_data',
    label: 'Chicago Data Portal',
    description: 'City of Chicago open data — crime, permits, inspections, transit, and more',
    dynamicDomain: 'data.cityofchicago.org',
  },
  {
    id: 'canada_opendata',
    label: 'Canada Open Data',
    category: 'Open Data Portals',
    description: 'Government of Canada open data portal — federal datasets across all departments',
    rPackage: 'httr2',
    datasets: [],
    dynamicType: 'ckan',
  },
]

/**
 * A new source whose package returns geometry has to have that package named here, or its results
 * are opened as plain tables.
 */
const SPATIAL_PACKAGES = new Set(['osmdata', 'tigris', 'esri2sf', 'sf'])

export const sourceIsSpatial = (source: DataSource) => SPATIAL_PACKAGES.has(source.rPackage)

/** The sources that match `search`, under their categories. */
export function sourcesByCategory(search: string): { category: string; sources: DataSource[] }[] {
  // Case is ignored and an empty search matches everything. "census" finds every source under
  // "Census & Demographics" through the category alone; the labels of single datasets are not
  // searched.
  const matching = SOURCES.filter(({ label, description, category }) =>
    [label, description, category].some((text) => text.toLowerCase().includes(search.toLowerCase())),
  )
  return CATEGORIES.map((category) => ({
    category,
    sources: matching.filter((source) => source.category === category),
  })).filter(({ sources }) => sources.length > 0)
}
