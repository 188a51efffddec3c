/*
 * Lets the user pick a gridded dataset and one of its variables, and turns that choice into an R
 * call that reads a single time slice. The variable list and the metadata both come from the
 * dataset's info table, which is reduced to variables, a bounding box and a time range. The
 * variable id offered in the cascade is looked up again in that reduced form before an export is
 * described.
 */
import { tallCall } from '@/core/r/calls'
import { rStr } from '@/core/r/code'
import type { ApiProvider } from '../web/contract'
import { BUILTIN_SERVERS } from './addresses'
import { datasetUrl, getTable, infoUrl, listDatasets, variablesOf } from './erddap-api'
import { asBox, boxArgument, exportMetadata, ONE_REQUEST, SIZE_REMARK, withoutQuery } from './exports'
import { remembered } from './http'
import { textAt } from './replies'

/**
 * The keys are lower case because the declared type is lowercased before the lookup. A type that
 * is not listed, such as String, leaves the pixel type undefined.
 */
const PIXEL_TYPES: Record<string, string> = {
  byte: 'S8',
  ubyte: 'U8',
  short: 'S16',
  ushort: 'U16',
  int: 'S32',
  uint: 'U32',
  float: 'F32',
  double: 'F64',
}

/** "359.9, 0.0" as its lower and upper end. */
function parseRange(text: string): number[] {
  const ends = text.split(',').map(Number.parseFloat)
  // An axis may be stored in descending order: "60.0, -60.0" becomes [-60, 60]. The comparator is
  // needed because a plain sort compares numbers as text. An empty text splits into one part and
  // so gives [], which leaves both ends undefined for the caller.
  return ends.length === 2 ? ends.sort((a, b) => a - b) : []
}

const fetchGridInfo = remembered(async (url) => {
  const info = await getTable(url)
  if (!info) throw new Error('Could not read dataset info from ERDDAP.')
  const attribute = (variable: string, name: string) => {
    const row = info.find((each) => each['Variable Name'] === variable && each['Attribute Name'] === name)
    return textAt(row, 'Value')
  }
  const [west, east] = parseRange(attribute('longitude', 'actual_range'))
  const [south, north] = parseRange(attribute('latitude', 'actual_range'))
  // NC_GLOBAL is the name under which the info table files the attributes of the dataset as a
  // whole.
  const [start, end] = [attribute('NC_GLOBAL', 'time_coverage_start'), attribute('NC_GLOBAL', 'time_coverage_end')]
  // The end of the coverage decides whether there is a time at all, since it is also the default
  // slice. Without a start, the extent shows the end alone.
  return {
    variables: variablesOf(info).map((variable) => ({ ...variable, longName: attribute(variable.id, 'long_name') })),
    extent4326: asBox(west, south, east, north),
    time: end ? { default: end, extent: start ? `${start} – ${end}` : end } : undefined,
  }
})

export const erddapGridProvider: ApiProvider = {
  id: 'erddap-grid',
  label: 'ERDDAP Grids',
  description:
    'ERDDAP griddap — gridded scientific data (SST, chlorophyll, climate grids). Imports one variable at one time slice as a terra SpatRaster.',
  builtinServers: BUILTIN_SERVERS['erddap-grid'],
  cascade: [
    { key: 'dataset', label: 'Dataset', placeholder: 'Select a gridded dataset' },
    { key: 'variable', label: 'Variable', placeholder: 'Select a variable' },
  ],
  ...withoutQuery('Gridded variables'),

  async listLevel(level, { dataset }, { baseUrl }) {
    if (level === 'dataset') return listDatasets(baseUrl, 'grid')
    const { variables } = await fetchGridInfo(infoUrl(baseUrl, dataset))
    return variables.map(({ id, longName }) => ({
      value: id,
      label: longName && longName !== id ? `${id} — ${longName}` : id,
    }))
  },

  async getMetadata({ dataset = '', variable = '' }, { baseUrl }) {
    // What remains after taking out the variables is the box and the time, which are spread into
    // the image export below.
    const { variables, ...coverage } = await fetchGridInfo(infoUrl(baseUrl, dataset))
    const chosen = variables.find(({ id }) => id === variable)
    if (!chosen) throw new Error(`Variable "${variable}" not found in this dataset.`)
    return exportMetadata({
      note: 'Gridded dataset — imports one time slice of this variable as real data values (terra SpatRaster). Extra dimensions (e.g. depth) take their first index.',
      imageExport: {
        ...coverage,
        serviceUrl: datasetUrl(baseUrl, 'griddap', dataset),
        name: `${dataset}/${variable}`,
        pixelType: PIXEL_TYPES[chosen.type.toLowerCase()],
        bandCount: 1,
        chunkPx: ONE_REQUEST,
      },
      comments: [`ERDDAP griddap export — ${dataset} / ${variable} (one time slice)`],
      // A missing or blank time becomes "last", the newest slice on an ascending time axis. The
      // box, size and time arrive only when code is built, while the dataset and variable stay
      // fixed from the metadata request.
      call: ({ bbox, size, time }) =>
        tallCall(
          'tervik_read_erddap_grid',
          `base_url   = ${rStr(baseUrl)}`,
          `dataset_id = ${rStr(dataset)}`,
          `variable   = ${rStr(variable)}`,
          boxArgument('bbox      ', bbox, 'grid'),
          [`time       = ${rStr(time?.trim() || 'last')}`, `"last" or an ISO time within the dataset's range`],
          [`size       = ${size}L`, `${SIZE_REMARK} (subsampled by stride)`],
        ),
    })
  },
}
