/** The datasets of the Macrostrat API. Their fields are the routes' parameters, not the columns of a reply. */
import type { ResourceField } from '../web/query'

/**
 * The keys are the parameter names sent to the service. `fields` accepts no other names, so a
 * misspelt one fails the type check. The labels also appear in the messages about ignored filters.
 */
const FIELD_LABELS = {
  interval_name: 'Geologic interval',
  age: 'Age (Ma)',
  lith: 'Lithology',
  lith_type: 'Lithology type',
  lith_class: 'Lithology class',
  environ: 'Environment',
  environ_type: 'Environment type',
  strat_name: 'Stratigraphic name',
  col_id: 'Column id',
  project_id: 'Project id',
  unit_id: 'Unit id',
  strat_name_id: 'Strat name id',
  lat: 'Latitude (point query)',
  lng: 'Longitude (point query)',
  scale: 'Map scale',
  map_id: 'Map polygon id',
}

/**
 * Ids count as texts although they look like numbers: nobody needs a range of them, while several
 * can be sent at once as a list. Only age and the two coordinates are numbers.
 */
const fields = (...ids: (keyof typeof FIELD_LABELS)[]): ResourceField[] =>
  ids.map((id) => ({ id, type: ['age', 'lat', 'lng'].includes(id) ? 'number' : 'string', label: FIELD_LABELS[id] }))

/**
 * One dataset: how it is listed, asked and checked.
 */
export type Route = {
  /**
   * Both the value of the dataset in a selection and the end of the request's path, so it has to
   * match the service's route exactly.
   */
  path: string
  label: string
  /**
   * When true, a query without a single complete filter is refused.
   */
  requiresFilter: boolean
  /**
   * Names of columns in the reply, which can differ from the filters: fossils are filtered by
   * `age` but show `t_age` and `b_age`.
   */
  previewColumns: string[]
  note: string
  fields: ResourceField[]
}

/**
 * Shared with the validation, which recognises this route by its path and then demands a point or
 * an id.
 */
export const MAP_UNITS = 'geologic_units/map'

/**
 * The dataset list keeps this order. The validation also compares with the literal path 'fossils',
 * so a change of that path has to be made there too.
 */
export const ROUTES: Route[] = [
  {
    path: 'columns',
    label: 'Stratigraphic columns',
    requiresFilter: false,
    previewColumns: ['col_id', 'col_name', 'col_group', 'col_area', 'lat', 'lng', 't_units'],
    note: 'Regional stratigraphic column footprints (polygons) with unit/section counts. Data CC-BY 4.0.',
    fields: [
      ...fields('interval_name', 'age', 'lith', 'lith_type', 'lith_class', 'environ', 'environ_type'),
      ...fields('strat_name', 'col_id', 'project_id', 'lat', 'lng'),
    ],
  },
  {
    path: 'fossils',
    label: 'Fossil collections (PBDB)',
    requiresFilter: true,
    previewColumns: ['cltn_id', 'cltn_name', 'col_id', 'unit_id', 't_age', 'b_age', 'pbdb_occs'],
    note: 'Paleobiology Database collections matched to Macrostrat units (points). Add at least one filter — unfiltered is the entire database. Data CC-BY 4.0.',
    // Without lith_class, on which this route fails with status 500.
    fields: [
      ...fields('interval_name', 'age', 'lith', 'lith_type', 'environ', 'environ_type'),
      ...fields('col_id', 'unit_id', 'strat_name_id'),
    ],
  },
  {
    path: MAP_UNITS,
    label: 'Geologic map units',
    requiresFilter: true,
    previewColumns: ['map_id', 'source_id', 'name', 'strat_name', 'lith', 't_age', 'b_age'],
    note: 'Mapped bedrock polygons. Query a point (lat + lng) or pull every polygon for a strat_name_id / unit_id / map_id; scale refines which resolution is searched. Data CC-BY 4.0.',
    fields: fields('lat', 'lng', 'scale', 'strat_name_id', 'unit_id', 'map_id'),
  },
  {
    path: 'paleogeography',
    label: 'Paleogeography',
    requiresFilter: true,
    previewColumns: ['plate_id'],
    note: 'Paleo-coastline reconstructions (polygons) for a point in time — filter by age (Ma) or interval name. Data CC-BY 4.0.',
    fields: fields('age', 'interval_name'),
  },
]

/** Where a field's values are defined: the definition route, and the attribute of its entries. */
export const DEFINITIONS: Record<string, [route: string, attribute: string]> = {
  interval_name: ['intervals', 'name'],
  lith: ['lithologies', 'name'],
  lith_type: ['lithologies', 'type'],
  lith_class: ['lithologies', 'class'],
  environ: ['environments', 'name'],
  environ_type: ['environments', 'type'],
}
