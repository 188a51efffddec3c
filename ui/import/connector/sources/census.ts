/*
 * Describes the US and Canadian census sources as forms plus templates that write the R call. The
 * parameter ids tie the two together: a template reads a field by its id, and an id that the form
 * lacks reads as an empty string, which the optional arguments leave out. That is how one template
 * can serve forms with different fields. The library line and the key line are added by dataset,
 * so the templates give only the call.
 */
import { rStr } from '@/core/r/code'
import {
  type DataSource,
  dataset,
  longCall,
  optionalStr,
  required,
  rList,
  rNumber,
  select,
  shortCall,
  text,
  type Value,
} from './definition'
import { CA_PROVINCES, PROVINCE_CODES, STATES, US_STATES } from './regions'

/**
 * The key reaches this line already quoted as an R string, so no quotes are added here. With
 * install = FALSE the key lasts for the R session and is not written to the user's .Renviron.
 */
const TIDYCENSUS = {
  name: 'tidycensus',
  key: { id: 'census', line: (key: string) => `census_api_key(${key}, install = FALSE)` },
}
const TIGRIS = { name: 'tigris' }
/**
 * This package takes its key from an R option, which has to be set before the call; dataset writes
 * the key line ahead of it.
 */
const CANCENSUS = {
  name: 'cancensus',
  key: { id: 'cancensus', line: (key: string) => `options(cancensus.api_key = ${key})` },
}

/**
 * The ids in these three helpers are fixed because the call templates look the fields up by them.
 */
const geography = (options: string[], initial: string) => select('geography', 'Geography', options, initial)
/**
 * The years come as one string split at spaces. The initial choice is 2022, so each list passed in
 * has to contain it.
 */
const year = (options: string) => select('year', 'Year', options.split(' '), '2022')
const variables = (initial: string, placeholder?: string) =>
  required(text('variables', 'Variables (comma-separated)', initial, placeholder))

/**
 * The blank first option makes optionalStr drop the argument, and the call then covers all states.
 */
const ANY_STATE = select('state', 'State (abbrev. or FIPS — leave blank for all)', US_STATES, '')
/**
 * Being required only marks the label. What ensures a state is that this list has no blank option,
 * and that an empty value falls back to "CA".
 */
const ONE_STATE = required(select('state', 'State (abbrev. or FIPS)', STATES, 'CA'))
const DECENNIAL_GEOGRAPHY = geography(['state', 'county', 'tract', 'block', 'block group'], 'county')
const TIGER_YEAR = year('2022 2021 2020 2019 2018')

/**
 * Shared by the ACS and decennial calls. "B01003_001, B19013_001" becomes a vector of two strings,
 * and a blank state disappears from the call. Only the 1-year ACS form offers metropolitan areas,
 * so the short name is used there alone.
 */
const censusArguments = (value: Value) => ({
  // The package knows metropolitan areas only by their short name.
  geography: rStr(value('geography') === 'metropolitan statistical area' ? 'cbsa' : value('geography')),
  variables: rList(value('variables')),
  state: optionalStr(value('state')),
})

/**
 * Takes the survey when the dataset is defined and the field values when the script is built. With
 * "acs5" and the year 2022 the call ends in year = 2022 and survey = "acs5".
 */
const acsCall = (survey: string) => (value: Value) =>
  longCall('get_acs', { ...censusArguments(value), year: rNumber(value('year')), survey: rStr(survey) })

/** Each function gets those of state and county that its form has and that are filled in. */
const tigerCall = (fn: string, county?: string) => (value: Value) =>
  shortCall(fn, {
    state: optionalStr(value('state')),
    county: optionalStr(value('county') || county),
    year: rNumber(value('year')),
  })

/**
 * One template serves every Canadian census, since only the dataset code and the texts made from
 * it change with the year.
 */
function canadianCensus(censusYear: number) {
  // 2021 % 100 is 21, giving "CA21", and 2016 gives "CA16". The remainder has no leading zero, so
  // this suits only years that end in 10 or more.
  const code = `CA${censusYear % 100}`
  return dataset(CANCENSUS, {
    id: code.toLowerCase(),
    label: `Census ${censusYear} (${code})`,
    description: `${censusYear} Canadian Census profile data at various geographic levels`,
    params: [
      select('level', 'Geographic Level', ['PR', 'CMA', 'CD', 'CSD', 'CT', 'DA'], 'CSD'),
      select('province', 'Province (2-digit FIPS)', CA_PROVINCES, '08 - Ontario'),
      required(text('vectors', 'Vectors (comma-separated)', `v_${code}_1`, `v_${code}_1, v_${code}_6`)),
    ],
    // The province is looked up by its whole label: "08 - Ontario" gives "35", so the call gets
    // list(PR = c("35")). The options are the keys of that same table, so each has a code; the
    // initial choice above must match a key letter for letter.
    call: (value) =>
      longCall('get_census', {
        dataset: rStr(code),
        regions: `list(PR = c(${rStr(PROVINCE_CODES[value('province')] ?? '')}))`,
        vectors: rList(value('vectors')),
        level: rStr(value('level')),
      }),
  })
}

/**
 * Where a source names a required key, it must be the id that its package object uses. The form
 * goes by the source, while dataset fetches the key by the package's id.
 */
export const CENSUS_SOURCES: readonly DataSource[] = [
  {
    id: 'acs',
    label: 'US Census ACS',
    category: 'Census & Demographics',
    description: 'American Community Survey estimates from the US Census Bureau',
    rPackage: 'tidycensus',
    requiresKey: 'census',
    datasets: [
      dataset(TIDYCENSUS, {
        id: 'acs5',
        label: 'ACS 5-Year Estimates',
        description: '5-year rolling averages — most detailed, available down to block group and tract level',
        params: [
          geography(['state', 'county', 'tract', 'block group', 'zcta', 'congressional district'], 'county'),
          ANY_STATE,
          year('2022 2021 2020 2019 2018 2017'),
          variables('B01003_001', 'B01003_001, B19013_001'),
        ],
        call: acsCall('acs5'),
      }),
      dataset(TIDYCENSUS, {
        id: 'acs1',
        label: 'ACS 1-Year Estimates',
        description: '1-year estimates — most current, available only for areas with population ≥ 65,000',
        params: [
          geography(['state', 'county', 'congressional district', 'metropolitan statistical area'], 'state'),
          ANY_STATE,
          year('2022 2021 2019 2018 2017'),
          variables('B01003_001'),
        ],
        call: acsCall('acs1'),
      }),
    ],
  },
  {
    id: 'decennial',
    label: 'US Census Decennial',
    category: 'Census & Demographics',
    description: 'Decennial Census counts (2020, 2010) from the US Census Bureau',
    rPackage: 'tidycensus',
    requiresKey: 'census',
    datasets: [
      dataset(TIDYCENSUS, {
        id: 'dec2020',
        label: 'Decennial Census 2020',
        description: 'Complete count data from the 2020 Decennial Census (PL 94-171 redistricting file)',
        params: [DECENNIAL_GEOGRAPHY, ANY_STATE, variables('P1_001N', 'P1_001N, P1_003N')],
        // The arguments are pasted in as R code, so the year stands bare as a number while "pl"
        // has to bring its own quotes.
        call: (value) => longCall('get_decennial', { ...censusArguments(value), year: '2020', sumfile: '"pl"' }),
      }),
      dataset(TIDYCENSUS, {
        id: 'dec2010',
        label: 'Decennial Census 2010',
        description: 'Complete count data from the 2010 Decennial Census',
        params: [DECENNIAL_GEOGRAPHY, ANY_STATE, variables('P001001', 'P001001, P003003')],
        // No summary file is named here, which leaves the choice to the package. Variable names
        // differ between the two censuses, P1_001N against P001001, so each form has its own
        // initial value.
        call: (value) => longCall('get_decennial', { ...censusArguments(value), year: '2010' }),
      }),
    ],
  },
  {
    id: 'tigris',
    label: 'TIGER/Line Boundaries',
    category: 'Census & Demographics',
    description: 'US Census Bureau geographic boundary files — states, counties, tracts, roads, and more',
    rPackage: 'tigris',
    datasets: [
      dataset(TIGRIS, {
        id: 'tigris_states',
        label: 'States',
        description: 'US state boundaries as an sf polygon layer',
        params: [TIGER_YEAR],
        call: tigerCall('states'),
      }),
      dataset(TIGRIS, {
        id: 'tigris_counties',
        label: 'Counties',
        description: 'County boundaries — optionally filtered by state',
        params: [select('state', 'State (abbrev. — leave blank for all)', US_STATES, ''), TIGER_YEAR],
        call: tigerCall('counties'),
      }),
      dataset(TIGRIS, {
        id: 'tigris_tracts',
        label: 'Census Tracts',
        description: 'Census tract boundaries — state is required',
        params: [ONE_STATE, text('county', 'County FIPS (leave blank for all)', '', '037'), TIGER_YEAR],
        call: tigerCall('tracts'),
      }),
      dataset(TIGRIS, {
        id: 'tigris_zctas',
        label: 'ZIP Code Tabulation Areas',
        description: 'ZIP code area boundaries (ZCTAs) for the entire US',
        params: [TIGER_YEAR],
        call: tigerCall('zctas'),
      }),
      dataset(TIGRIS, {
        id: 'tigris_roads',
        label: 'Roads',
        description: 'Primary and secondary roads — state and county are required',
        params: [ONE_STATE, required(text('county', 'County FIPS', '', '037')), year('2022 2021 2020 2019')],
        call: tigerCall('roads', '037'),
      }),
    ],
  },
  {
    id: 'cancensus',
    label: 'Statistics Canada',
    category: 'Census & Demographics',
    description: 'Canadian Census profiles via the cancensus R package',
    rPackage: 'cancensus',
    requiresKey: 'cancensus',
    datasets: [canadianCensus(2021), canadianCensus(2016)],
  },
]
