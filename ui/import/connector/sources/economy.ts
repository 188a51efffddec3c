/*
 * Describes the economic sources. FRED has no templates, because its series are searched live;
 * World Bank has one form whose fields become a wb_data call. That package needs no key, so its
 * script is only the library line and the call.
 */
import { type DataSource, dataset, longCall, required, rList, rNumber, text } from './definition'

const WBSTATS = { name: 'wbstats' }

export const ECONOMY_SOURCES: readonly DataSource[] = [
  {
    id: 'fred',
    label: 'FRED — Federal Reserve',
    category: 'Economic & Financial',
    description: 'Federal Reserve Bank of St. Louis economic data — 800,000+ time series',
    rPackage: 'fredr',
    requiresKey: 'fred',
    datasets: [],
    dynamicType: 'fred',
  },
  {
    id: 'worldbank',
    label: 'World Bank',
    category: 'Economic & Financial',
    description: 'World Bank development indicators — GDP, population, health, education and more',
    rPackage: 'wbstats',
    datasets: [
      dataset(WBSTATS, {
        id: 'wb_indicators',
        label: 'Development Indicators',
        description: 'Fetch one or more World Bank indicators for selected countries',
        params: [
          required(text('indicators', 'Indicators (comma-separated)', 'NY.GDP.MKTP.CD', 'NY.GDP.MKTP.CD, SP.POP.TOTL')),
          text('country', 'Country ISO3 codes (comma-separated, or "countries_only" for all)', 'USA, CAN, MEX'),
          { id: 'startYear', label: 'Start Year', type: 'number', default: '2000' },
          { id: 'endYear', label: 'End Year', type: 'number', default: '2023' },
        ],
        // Lists are split at commas, so "USA, CAN, MEX" becomes three strings and "countries_only"
        // a vector of one. A year such as 2000 is written bare, while text that is no number is
        // quoted and stays a string. An emptied year falls back to its default.
        call: (value) =>
          longCall('wb_data', {
            indicator: rList(value('indicators')),
            country: rList(value('country')),
            start_date: rNumber(value('startYear')),
            end_date: rNumber(value('endYear')),
          }),
      }),
    ],
  },
]
