/*
 * Checks the chart code generator in two ways: by comparing its text, and by running it in R and
 * examining the plot that comes out. For the second, a table of cases pairs chart choices with R
 * conditions, a prelude in R judges each case and prints one verdict line, and the test compares
 * those lines with a list of "ok". All cases of a run share one R process and one data frame, `d`.
 */
import { describe, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { currentPackages, runR } from '../../../tests/support/r'
import type { ChartAes } from './aesthetics'
import { buildGgplotCode } from './code'
import type { GeomType } from './geoms'
import { type ChartLabels, type ChartTheme, type GeomCustomize, makeDefaultState, newLayer } from './model'
import { THEME_PACKAGES } from './themes'

/**
 * Only what differs from the defaults; `set` changes the settings of the single layer.
 */
type Choices = {
  geom?: GeomType
  aes?: Partial<ChartAes>
  set?: Partial<GeomCustomize>
  labels?: Partial<ChartLabels>
  theme?: Partial<ChartTheme>
}

/**
 * Lays the choices over a fresh default state and a new layer, so cases don't influence each
 * other. The dataset is `d`, the name that the R prelude defines.
 */
function codeOf({ geom, aes, set, labels, theme }: Choices): string {
  const chart = makeDefaultState()
  const layer = newLayer(geom)
  return buildGgplotCode({
    dataset: 'd',
    layers: [{ ...layer, customize: { ...layer.customize, ...set } }],
    aes: { ...chart.aes, ...aes },
    labels: { ...chart.labels, ...labels },
    theme: { ...chart.theme, ...theme },
  })
}

test('a chart is written one part to a line', () => {
  // Several of these must leave no trace: the fixed colour yields to the mapped one, and "#1a"
  // isn't a complete colour. The fill label is a single space, which isn't empty and so is
  // written.
  const code = codeOf({
    aes: { x: 'wt', y: 'mpg', colour: 'cyl', facetCol: 'a b' },
    set: { pointSize: 3, colorFixed: '#112233', fillFixed: '#1a' },
    labels: { title: 'Fuel use', fillLabel: ' ' },
    theme: { legendPosition: 'bottom', xAngle: 45, panelGrid: 'none' },
  })
  expect(code).toBe(`ggplot2::ggplot(d, ggplot2::aes(x = wt, y = mpg, colour = cyl)) +
  ggplot2::geom_point(size = 3) +
  ggplot2::labs(title = "Fuel use", fill = " ") +
  ggplot2::facet_grid(. ~ \`a b\`) +
  ggplot2::theme_minimal() +
  ggplot2::theme(legend.position = "bottom",
    axis.text.x = ggplot2::element_text(angle = 45, hjust = 1),
    panel.grid = ggplot2::element_blank())`)
  // With no base theme and the usual font size there is no theme line at all, but the point size
  // is written even at its default.
  expect(codeOf({ theme: { base: '' } })).toBe('ggplot2::ggplot(d, ggplot2::aes()) +\n  ggplot2::geom_point(size = 2)')
})

test('there is no code without a dataset or a visible layer', () => {
  const chart = makeDefaultState()
  expect(buildGgplotCode(chart)).toBe('')
  // Here a dataset is given, so only the hidden layer can be what empties the code.
  expect(buildGgplotCode({ ...chart, dataset: 'd', layers: [{ ...newLayer(), visible: false }] })).toBe('')
})

/** What must hold in R of the plot `p`, its layer's data `l` and its theme's elements `element(name)`. */
type Case = [name: string, choices: Choices, ...conditions: string[]]

const XY = { x: 'wt', y: 'mpg' }
const BY_GEARS = { x: 'gears', y: 'mpg' }
const PAINT = { alphaFixed: 0.35, colorFixed: '#112233', fillFixed: '#445566' }
/**
 * The R conditions that match `PAINT`, to be spread into the cases that use it.
 */
const PAINTED = ['l$alpha == 0.35', 'l$colour == "#112233"', 'l$fill == "#445566"']
/**
 * Fits the model afresh in R and predicts at the x values that the layer was drawn at, since the
 * smooth has its own grid of them and not the data's.
 */
const fitted = (model: string) => `near(l$y, predict(${model}, data.frame(wt = l$x)))`
/**
 * Holds quotes, a backslash followed by the letter n, and a final backslash, but no line break.
 * The case compares character codes, so its condition doesn't depend on the escaping under test.
 */
const TITLE = 'A "b" \\n c\\'

/**
 * Most geoms come once with their defaults and once with settings, and the expected values are
 * worked out from `d` rather than copied from a plot. With position "fill", for instance, each bar
 * must reach exactly 1. In "point, mapped" the fixed paint is set as well as the mappings: three
 * distinct colours, one for each level of `gears`, show that the fixed one didn't override them.
 */
const GEOM_CASES: Case[] = [
  ['point', { aes: XY }, 'l$x == d$wt', 'l$y == d$mpg', 'l$size == 2'],
  [
    'point, set',
    { aes: XY, set: { ...PAINT, pointSize: 4.5, jitter: true } },
    ...PAINTED,
    'l$size == 4.5',
    'l$y == d$mpg',
    'any(l$x != d$wt)',
    'abs(l$x - d$wt) <= 0.2',
  ],
  ['point, invisible', { aes: XY, set: { alphaFixed: 0 } }, 'l$alpha == 0'],
  [
    'point, mapped',
    {
      aes: { ...XY, size: 'hp', alpha: 'hp', colour: 'gears', fill: 'gears', shape: 'gears' },
      set: { ...PAINT, pointSize: 5 },
    },
    'rank(l$size) == rank(d$hp)',
    'rank(l$alpha) == rank(d$hp)',
    'lengths(lapply(l[c("colour", "fill", "shape")], unique)) == 3',
  ],
  ['line', { geom: 'line', aes: XY }, 'l$x == sort(d$wt)', 'l$linewidth == 0.8'],
  [
    'line, set',
    {
      geom: 'line',
      aes: { ...XY, group: 'gears' },
      set: { colorFixed: '#112233', linewidth: 0.7, linetype: 'dotdash' },
    },
    'l$colour == "#112233"',
    'l$linewidth == 0.7',
    'l$linetype == "dotdash"',
    'max(l$group) == 3',
  ],
  [
    'line, mapped',
    { geom: 'line', aes: { ...XY, size: 'hp' }, set: { linewidth: 2 } },
    'rank(l$linewidth) == rank(d$hp[order(d$wt)])',
  ],
  ['bar', { geom: 'bar', aes: { x: 'gears' } }, 'l$y == table(d$gears)'],
  ['bar, set', { geom: 'bar', aes: { x: 'gears' }, set: { ...PAINT, position: 'fill' } }, ...PAINTED, 'l$ymax == 1'],
  ['col', { geom: 'col', aes: BY_GEARS }, 'near(tapply(l$ymax, l$x, max), tapply(d$mpg, d$gears, sum))'],
  ['col, set', { geom: 'col', aes: BY_GEARS, set: { ...PAINT, position: 'identity' } }, ...PAINTED, 'l$ymax == d$mpg'],
  ['histogram', { geom: 'histogram', aes: { x: 'wt' } }, 'nrow(l) == 30', 'sum(l$count) == 32'],
  [
    'histogram, set',
    { geom: 'histogram', aes: { x: 'wt' }, set: { ...PAINT, bins: 7, position: 'dodge' } },
    ...PAINTED,
    'nrow(l) == 7',
    'l$count == hist(d$wt, c(l$xmin[1], l$xmax), plot = FALSE)$counts',
  ],
  ['boxplot', { geom: 'boxplot', aes: BY_GEARS }, 'l$middle == tapply(d$mpg, d$gears, median)'],
  ['boxplot, set', { geom: 'boxplot', aes: BY_GEARS, set: PAINT }, ...PAINTED],
  ['density', { geom: 'density', aes: { x: 'wt' } }, 'near(l$y, density(d$wt, from = min(d$wt), to = max(d$wt))$y)'],
  ['density, set', { geom: 'density', aes: { x: 'wt' }, set: PAINT }, ...PAINTED],
  ['violin', { geom: 'violin', aes: BY_GEARS }, 'near(tapply(l$y, l$x, max), tapply(d$mpg, d$gears, max))'],
  ['violin, set', { geom: 'violin', aes: BY_GEARS, set: PAINT }, ...PAINTED],
  ['area', { geom: 'area', aes: { x: 'row', y: 'mpg' } }, 'near(max(l$ymax), max(d$mpg))', 'l$linewidth == 0.8'],
  [
    'area, set',
    { geom: 'area', aes: { x: 'row', y: 'mpg' }, set: { ...PAINT, linewidth: 2 } },
    ...PAINTED,
    'l$linewidth == 2',
  ],
  ['smooth', { geom: 'smooth', aes: XY }, fitted('loess(mpg ~ wt, d)'), 'l$ymin < l$y', 'l$linewidth == 0.8'],
  [
    'smooth, set',
    { geom: 'smooth', aes: XY, set: { ...PAINT, linewidth: 3, smoothMethod: 'lm', smoothSe: false } },
    ...PAINTED,
    fitted('lm(mpg ~ wt, d)'),
    'is.null(l$ymin)',
    'l$linewidth == 3',
  ],
  [
    'smooth, gam',
    { geom: 'smooth', aes: XY, set: { smoothMethod: 'gam' } },
    fitted('mgcv::gam(mpg ~ s(wt, bs = "cs"), data = d, method = "REML")'),
  ],
  [
    'odd names',
    { aes: { x: 'a b', y: 'NA', facetRow: 'TRUE' }, labels: { title: TITLE } },
    'sort(l$x) == sort(d$hp)',
    'sort(l$y) == sort(d$qsec)',
    'table(l$PANEL) == table(d$am)',
    `utf8ToInt(p$labels$title) == c(${[...TITLE].map((char) => char.charCodeAt(0))})`,
  ],
  [
    'default look at 15',
    { aes: XY, theme: { base: '', baseFontSize: 15, yAngle: 90 } },
    'element("text")$size == 15',
    'element("axis.text.y.left")$angle == 90',
  ],
]

/**
 * Every theme of these three packages, with the grid off and the rest at its defaults. Themes from
 * outside ggplot2 may bring their own font size, legend position and grid lines, so this checks
 * that the code overrides them. The four grid elements are looked up singly because a theme can
 * set them one by one.
 */
const THEME_CASES = THEME_PACKAGES.filter(({ name }) => ['ggplot2', 'ggthemes', 'cowplot'].includes(name))
  .flatMap(({ themes }) => themes)
  .map(
    ({ id, label }): Case => [
      label,
      { aes: { ...XY, colour: 'gears' }, theme: { base: id, panelGrid: 'none' } },
      'element("text")$size == 11',
      'element("legend.position") == "right"',
      'is_blank(paste0("panel.grid.", c("major.x", "major.y", "minor.x", "minor.y")))',
    ],
  )

/**
 * `judge` assigns the plot and its layer data globally, where the conditions and `element` find
 * them. A condition must yield at least one value: a column that doesn't exist gives an empty
 * comparison, and R's `all` calls that true. An NA fails as well. An error while building or
 * drawing becomes the verdict, so the later cases still run. Printing draws into the png device,
 * which brings out errors that building the plot alone wouldn't. `is_blank` accepts two class
 * names, as ggplot2's versions differ in them.
 */
const JUDGE = `
d <- transform(mtcars, gears = factor(gear), row = 1:32)
d[c("a b", "NA", "TRUE")] <- list(d$hp, d$qsec, d$am == 1)
near <- function(a, b) isTRUE(all.equal(as.vector(a), as.vector(b)))
element <- function(name) ggplot2::calc_element(name, ggplot2::theme_get() + p$theme)
is_blank <- function(names) sapply(names, function(name) inherits(element(name), c("element_blank", "ggplot2::element_blank")))
png("drawn.png")
judge <- function(name, code, conditions) {
  holds <- function(condition) with(list(value = eval(str2lang(condition))), length(value) > 0 && isTRUE(all(value)))
  faults <- tryCatch({
    p <<- eval(str2lang(code), globalenv())
    print(p)
    l <<- ggplot2::layer_data(p)
    Filter(Negate(holds), conditions)
  }, error = conditionMessage)
  cat(name, ": ", if (length(faults)) toString(faults) else "ok", "\\n", sep = "")
}`

// The environments are functions so that `currentPackages` is called when its test runs, not while
// the tests are being collected.
describe.concurrent.for([
  ["the machine's ggplot2", () => ({})],
  ['the current ggplot2', currentPackages],
] as const)('%s', ([, env]) => {
  // Uses the `expect` of its own context, because the two runs are concurrent and assertions must
  // be credited to the right one.
  test('draws what the controls say', { timeout: 400_000 }, async ({ expect }) => {
    const cases = [...GEOM_CASES, ...THEME_CASES]
    // Name, code and conditions all travel as quoted R strings. The chart code is thus parsed
    // inside `judge`, where a syntax error spoils one verdict and not the whole script.
    const calls = cases.map(
      ([name, choices, ...conditions]) => `judge(${rStr(name)}, ${rStr(codeOf(choices))}, c(${conditions.map(rStr)}))`,
    )
    const verdicts = await runR([JUDGE, ...calls].join('\n'), { env: env() })
    // Comparing the whole list also catches a missing or extra line, and a failure shows the
    // conditions that didn't hold next to the case's name.
    expect(verdicts.trim().split('\n')).toEqual(cases.map(([name]) => `${name}: ok`))
  })
})
