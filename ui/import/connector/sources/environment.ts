/*
 * Describes the water and climate sources as forms with templates for their R calls. The three
 * water datasets share one call and differ in the service and the parameter code. The two climate
 * datasets share the station field but need it in different shapes, and they also differ in where
 * the table sits in what R returns.
 */
import { rStr } from '@/core/r/code'
import { type DataSource, dataset, longCall, required, rList, select, text, type Value } from './definition'
import { STATES } from './regions'

const DATA_RETRIEVAL = { name: 'dataRetrieval' }
/**
 * The package reads its key from the option noaakey, so this line has to run before any request.
 */
const RNOAA = { name: 'rnoaa', key: { id: 'noaa', line: (key: string) => `options(noaakey = ${key})` } }

const state = (initial: string) => select('stateCd', 'State (abbrev.)', STATES, initial)
/**
 * Kept with its network prefix, as the normals request sends it; the daily summaries strip the
 * prefix.
 */
const STATION = required(text('stationid', 'Station ID', 'GHCND:USW00094728'))
/**
 * A cleared date falls back to the default shown here, so a request has both ends of its range.
 */
const DATES = [
  text('startDate', 'Start Date (YYYY-MM-DD)', '2020-01-01'),
  text('endDate', 'End Date (YYYY-MM-DD)', '2020-12-31'),
]

/**
 * The parameter code is quoted because its leading zeros count: as a bare number, R would read
 * 00060 as 60.
 */
const waterCall = (value: Value, service: string, parameter: string) =>
  longCall('readNWISdata', {
    stateCd: rStr(value('stateCd')),
    parameterCd: rStr(parameter),
    service: rStr(service),
    startDate: rStr(value('startDate')),
    endDate: rStr(value('endDate')),
  })

export const ENVIRONMENT_SOURCES: readonly DataSource[] = [
  {
    id: 'usgs_nwis',
    label: 'USGS NWIS',
    category: 'Environmental & Climate',
    description: 'US Geological Survey National Water Information System — streamflow, water quality, groundwater',
    rPackage: 'dataRetrieval',
    datasets: [
      dataset(DATA_RETRIEVAL, {
        id: 'nwis_dv',
        label: 'Daily Streamflow',
        description: 'Daily mean discharge (parameter 00060) by state or site number',
        params: [state('CO'), ...DATES],
        call: (value) => waterCall(value, 'dv', '00060'),
      }),
      dataset(DATA_RETRIEVAL, {
        id: 'nwis_wq',
        label: 'Water Quality',
        description: 'Water quality measurements — specify parameter code (e.g. 00300 = dissolved oxygen)',
        params: [state('CO'), required(text('parameterCd', 'Parameter Code', '00300')), ...DATES],
        // The one water dataset where the user picks the parameter code; the other two fix it.
        call: (value) => waterCall(value, 'qw', value('parameterCd')),
      }),
      dataset(DATA_RETRIEVAL, {
        id: 'nwis_gwl',
        label: 'Groundwater Levels',
        description: 'Groundwater level measurements from monitoring wells by state',
        params: [state('CA'), ...DATES],
        call: (value) => waterCall(value, 'gwlevels', '72019'),
      }),
    ],
  },
  {
    id: 'noaa',
    label: 'NOAA Climate Data',
    category: 'Environmental & Climate',
    description: 'National Oceanic and Atmospheric Administration climate and weather records',
    rPackage: 'rnoaa',
    requiresKey: 'noaa',
    datasets: [
      dataset(RNOAA, {
        id: 'noaa_ghcnd',
        label: 'GHCND Daily Summaries',
        description: 'Daily weather summaries (temperature, precipitation) from a specific station',
        params: [STATION, ...DATES, text('variables', 'Variables (comma-separated)', 'TMAX, TMIN, PRCP')],
        // "GHCND:USW00094728" is sent as "USW00094728". Case and leading spaces do not matter, and
        // an id typed without the prefix passes unchanged.
        call: (value) =>
          longCall('ghcnd_search', {
            // This function names a station without its network.
            stationid: rStr(value('stationid').replace(/^\s*GHCND:/i, '')),
            var: rList(value('variables')),
            date_min: rStr(value('startDate')),
            date_max: rStr(value('endDate')),
          }),
        // The search returns a list with a table for each weather variable, so the variable itself
        // cannot be opened as a table; this leads to the first one.
        tablePart: () => '[[1]]',
      }),
      dataset(RNOAA, {
        id: 'noaa_normals',
        label: 'Climate Normals',
        description: '30-year climate normals for a specific station',
        params: [STATION, select('period', 'Normal Period', ['1991-2020', '1981-2010'], '1991-2020')],
        call(value) {
          // "1991-2020" splits into 1991 and 2020, and the request runs from 1991-01-01 to
          // 2020-12-31. The options must keep this form of two years and a hyphen.
          const [first, last] = value('period').split('-')
          const request = longCall('ncdc', {
            datasetid: '"NORMAL_DLY"',
            stationid: rStr(value('stationid')),
            startdate: rStr(`${first}-01-01`),
            enddate: rStr(`${last}-12-31`),
            limit: '1000',
          })
          // The answer holds the rows beside their metadata. Taking the rows within the script
          // makes the variable the table itself, so no table part is needed.
          return `${request}$data`
        },
      }),
    ],
  },
]
