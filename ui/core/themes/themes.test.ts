/*
 * Checks the theme data and the helpers around it without a browser. Contrast ratios are computed
 * from the colour strings themselves, and 4.5 is the lowest ratio accepted for text and for code.
 * The scenes are examined as SVG text, for their gradient ids and for traces of missing values.
 * Most checks run over `THEME_LIST`, so a new theme is covered as soon as it is listed.
 */
import { expect, test } from 'vitest'
import { sceneDataUri, sceneSvg } from './scenes'
import { THEME_LIST } from './themes'
import { readUiScale, stepUiScale } from './ui-scale'

/** Red, green and blue from 0 to 1, of "#rrggbb" or of an HSL triple. */
function channels(color: string): number[] {
  // Two hex digits a channel: "#ff8000" gives 1, about 0.502 and 0.
  if (color.startsWith('#')) return [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255)
  const [hue = 0, saturation = 0, lightness = 0] = color.split(' ').map(Number.parseFloat)
  // Saturation and lightness are both percentages, hence the division by 10,000. For "0 100% 50%"
  // the reach is 0.5, and the offsets 0, 8 and 4 then give 1, 0 and 0: pure red.
  const reach = (saturation * Math.min(lightness, 100 - lightness)) / 10_000
  return [0, 8, 4].map((offset) => {
    const k = (offset + hue / 30) % 12
    return lightness / 100 - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1))
  })
}

/**
 * The ratio runs from 1 to 21 and ignores the order of the two colours. The 0.05 is already part
 * of each luminance, so white on black is 1.05 / 0.05 = 21.
 */
function contrast(...colors: [string, string]): number {
  const luminances = colors.map((color) => {
    const [r = 0, g = 0, b = 0] = channels(color).map((c) => (c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4))
    return 0.2126 * r + 0.7152 * g + 0.0722 * b + 0.05
  })
  return Math.max(...luminances) / Math.min(...luminances)
}

// The style sheet deepens the colours of a light theme, so its own values are not what is seen.
test.each(THEME_LIST.filter(({ isDark }) => isDark))('the text colours of $label can be read', ({ vars }) => {
  // What is left after taking out the surfaces and the border counts as a text colour, so a new
  // variable of another sort has to be taken out here too.
  const { '--geo-bg': ground, '--geo-panel': panel, '--geo-border': _border, ...texts } = vars
  const faint = Object.entries(texts).filter(
    ([, text]) => Math.min(contrast(text, ground), contrast(text, panel)) < 4.5,
  )
  // Comparing the list of failures with an empty one makes the report name the colours at fault.
  expect(faint).toEqual([])
})

test.each(THEME_LIST.filter(({ id }) => id !== 'dark' && id !== 'heaven'))(
  'code can be read in $label',
  ({ editorThemeDef: { rules, colors } }) => {
    const ground = colors['editor.background'] ?? ''
    // The negated comparison also catches NaN, which comes out when a rule has no foreground or
    // the theme has no editor background.
    expect(rules.filter(({ foreground }) => !(contrast(`#${foreground}`, ground) >= 4.5))).toEqual([])
  },
)

test('the scenes can share a page: each uses only gradients of its own', () => {
  const defined = THEME_LIST.flatMap(({ id }) => {
    const svg = sceneSvg(id)
    const ids = [...svg.matchAll(/ id="(.+?)"/g)].map(([, name]) => name)
    // Equal lists mean that a gradient is used exactly once, in the order of definition, and that
    // no reference points outside its scene.
    expect([...svg.matchAll(/url\(#(.+?)\)/g)].map(([, name]) => name)).toEqual(ids)
    // A missing argument would be written into the SVG text as one of these words.
    expect(svg).not.toMatch(/undefined|NaN/)
    return ids
  })
  // A page resolves an id to one element, so a name shared by two scenes would give one of them
  // the other's gradient.
  expect(new Set(defined).size).toBe(defined.length)
})

test('an unknown theme shows the dark scene', () => {
  // Any plain object inherits a `constructor`, so a bare lookup by this id would find something
  // that is not a theme.
  expect(sceneDataUri('constructor')).toBe(`data:image/svg+xml,${encodeURIComponent(sceneSvg('dark'))}`)
})

test.each([
  [1.1, -1, 1],
  [0.7, 1, 0.8],
  [1.95, 1, 2],
  [0.5, -1, 0.5],
] as const)('from a scale of %d a step of %d gives %d', (scale, direction, expected) => {
  expect(stepUiScale(scale, direction)).toBe(expected)
})

// A stored value out of range falls back to 1 and is not cut to the nearest limit, unlike a step.
test.each([
  ['1.2', 1.2],
  [2, 2],
  [2.5, 1],
  [0.3, 1],
  ['large', 1],
  [undefined, 1],
])('a stored scale of %j reads as %d', (stored, expected) => {
  expect(readUiScale(stored)).toBe(expected)
})
