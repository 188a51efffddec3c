/** A list of colours that is never empty. */
export type Colors = readonly [string, ...string[]]

/** Five colours from the low end of the data to the high end; the first scale is the default. */
export const SEQUENTIAL_SCALES = {
  viridis: ['#440154', '#3b528b', '#21908d', '#5dc963', '#fde725'],
  plasma: ['#0d0887', '#7e03a8', '#cc4778', '#f89540', '#f0f921'],
  inferno: ['#000004', '#51127c', '#b73779', '#fc8961', '#fcffa4'],
  blues: ['#eff3ff', '#bdd7e7', '#6baed6', '#2171b5', '#084594'],
  reds: ['#fff5f0', '#fcbba1', '#fb6a4a', '#cb181d', '#67000d'],
  greens: ['#f7fcf5', '#c7e9c0', '#74c476', '#238b45', '#00441b'],
  oranges: ['#fff5eb', '#fdd0a2', '#fd8d3c', '#d94801', '#7f2704'],
  purples: ['#fcfbfd', '#dadaeb', '#9e9ac8', '#6a51a3', '#3f007d'],
  RdYlGn: ['#d73027', '#fc8d59', '#ffffbf', '#91cf60', '#1a9850'],
  RdBu: ['#b2182b', '#ef8a62', '#fddbc7', '#67a9cf', '#2166ac'],
} satisfies Record<string, Colors>

export const CATEGORICAL_PALETTES = {
  tableau10: [
    '#4e79a7',
    '#f28e2b',
    '#e15759',
    '#76b7b2',
    '#59a14f',
    '#edc948',
    '#b07aa1',
    '#ff9da7',
    '#9c755f',
    '#bab0ac',
  ],
  set1: ['#e41a1c', '#377eb8', '#4daf4a', '#984ea3', '#ff7f00', '#a65628', '#f781bf', '#999999'],
  set2: ['#66c2a5', '#fc8d62', '#8da0cb', '#e78ac3', '#a6d854', '#ffd92f', '#e5c494', '#b3b3b3'],
  pastel: ['#fbb4ae', '#b3cde3', '#ccebc5', '#decbe4', '#fed9a6', '#ffffcc', '#e5d8bd', '#fddaec'],
  dark2: ['#1b9e77', '#d95f02', '#7570b3', '#e7298a', '#66a61e', '#e6ab02', '#a6761d', '#666666'],
} satisfies Record<string, Colors>

const RASTER_EXTRA_RAMPS = {
  gray: ['#000000', '#ffffff'],
  terrain: ['#00a600', '#e6e600', '#eab64f', '#d9c39a', '#f2f2f2'],
} satisfies Record<string, Colors>

export const RASTER_RAMPS = { ...RASTER_EXTRA_RAMPS, ...SEQUENTIAL_SCALES }

export const ALL_SCALE_KEYS = Object.keys(SEQUENTIAL_SCALES)
export const ALL_PALETTE_KEYS = Object.keys(CATEGORICAL_PALETTES)

/** The stripes that stand for a raster drawn as red, green and blue. */
export const RGB_STRIPES = ['#e05252', '#52b552', '#5277e0']

// Keys come from saved files, so an unknown one takes the table's default.
const lookUp = (table: Record<string, Colors>, key: string, fallback: Colors) =>
  (Object.hasOwn(table, key) && table[key]) || fallback

export const scaleColors = (key: string) => lookUp(SEQUENTIAL_SCALES, key, SEQUENTIAL_SCALES.viridis)

export const paletteColors = (key: string) => lookUp(CATEGORICAL_PALETTES, key, CATEGORICAL_PALETTES.tableau10)

export function rampColors(key: string, invert: boolean): readonly string[] {
  const colors = lookUp(RASTER_RAMPS, key, RASTER_RAMPS.viridis)
  return invert ? colors.toReversed() : colors
}

/** A palette starts again when it runs out. */
export const colorAt = (colors: Colors, index: number) => colors[index % colors.length] ?? colors[0]

export function hexChannels(hex: string): [red: number, green: number, blue: number] {
  const channel = (start: number) => Number.parseInt(hex.slice(start, start + 2), 16)
  return [channel(1), channel(3), channel(5)]
}

export const hexWithOpacity = (hex: string, opacity: number) => `rgba(${hexChannels(hex).join(',')},${opacity})`
