/**
 * Describes the keys that the settings window asks for, as two lists that the key picker turns
 * into one secret field per entry. The id names the entry in the key store and is also the React
 * key, while label and description are only shown. Both lists write to the same store, so an id
 * must be unique across the two, and a changed id no longer finds what was entered under the old
 * one.
 */
export type KeyDefinition = { id: string; label: string; description: string }

export const BASEMAP_API_DEFS: readonly KeyDefinition[] = [
  {
    id: 'mapbox',
    label: 'Mapbox',
    description: 'Streets, satellite, and navigation styles. Free tier available: account.mapbox.com → Tokens',
  },
  {
    id: 'maptiler',
    label: 'MapTiler',
    description:
      'Open-source-friendly alternative with terrain and dataviz styles. Free at cloud.maptiler.com → API Keys',
  },
  {
    id: 'stadia',
    label: 'Stadia Maps',
    description: 'Stamen-style maps: terrain, watercolor, toner, and smooth. Free at client.stadiamaps.com',
  },
]

/**
 * Kaggle takes two entries, a user name and a key, each stored under its own id.
 */
export const API_KEY_DEFS: readonly KeyDefinition[] = [
  {
    id: 'kaggle_username',
    label: 'Kaggle Username',
    description: 'Your Kaggle account name, shown at kaggle.com → Settings → Account',
  },
  {
    id: 'kaggle',
    label: 'Kaggle API Key',
    description: 'kaggle.com → Settings → API → Create New Token; the downloaded kaggle.json holds the key',
  },
  {
    id: 'census',
    label: 'US Census Bureau',
    description: 'Required for tidycensus (ACS, Decennial). Free at api.census.gov/data/key_signup.html',
  },
  {
    id: 'cancensus',
    label: 'Statistics Canada (cancensus)',
    description: 'Required for cancensus. Free at censusmapper.ca',
  },
  {
    id: 'noaa',
    label: 'NOAA Climate Data',
    description: 'Required for rnoaa. Free at ncdc.noaa.gov/cdo-web/token',
  },
  {
    id: 'fred',
    label: 'FRED — Federal Reserve',
    description: 'Required for fredr. Free at fredaccount.stlouisfed.org/apikeys',
  },
  {
    id: 'socrata',
    label: 'Socrata App Token',
    description: 'Optional for NYC/Chicago open data portals — increases rate limits',
  },
]
