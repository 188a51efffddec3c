/*
 * Pins down the names, code and refusals that planning derives from a form, without asking R. The
 * `filled` helper types values into a fresh form one by one and plans it against one fixed
 * session, so the order of the keys in a case is part of what it tests. Predicted columns are
 * checked by taking the steps of a finished plan and running them over the session's columns. The
 * last table calls the writer of row indices directly, with no form at all.
 */
import { expect, test } from 'vitest'
import { GLOBAL_ENV } from '@/core/r/code'
import type { EnvironmentObject } from '@/core/r/protocol'
import { conds } from './cases/case'
import type { FilterCondition } from './conditions'
import { initValues, type ToolValues } from './model'
import { ALL_TOOLS } from './operations/catalogue'
import { predictColumns, type ToolPipeline } from './pipeline'
import { type FormState, planTool, withValue } from './plan'
import { compressIndicesR } from './selected-rows'
import type { Session } from './session'

/**
 * `describe` passes the first number of `dim` on as `totalRows`, and the class `tbl_dbi` is what
 * makes it set `isDbTbl`.
 */
const object = (name: string, cls = 'data.frame'): EnvironmentObject => ({
  name,
  class: cls,
  size: 0,
  length: 3,
  dim: [9, 3],
  preview: '',
  isEnvironment: false,
  isList: false,
})

const COLUMNS = ['a', 'b c', 'd'].map((name) => ({ name, type: 'numeric' }))

/**
 * Names that aren't listed here, such as `lst$df` or `elev`, are planned as typed code: their text
 * becomes the path and their class stays empty. Only `picked` has selected rows, the first two.
 */
const session: Session = {
  environments: [
    {
      name: GLOBAL_ENV,
      isSearchPath: false,
      objects: [
        object('df'),
        object('my df'),
        object('picked'),
        object('lazy', 'tbl_dbi'),
        { ...object('long'), dim: [2_000_000, 3] },
      ],
    },
  ],
  selections: { [`picked::${GLOBAL_ENV}`]: [0, 1] },
  factsOf: () => ({ columns: COLUMNS }),
}

/** The plan after these values were typed, in this order. */
function filled(id: string, typed: ToolValues, pipeline: ToolPipeline | null = null, unticked: string[] = []) {
  const tool = ALL_TOOLS.find((one) => one.id === id)
  if (!tool) throw new Error(`There is no tool ${id}`)
  let form: FormState = { values: initValues(tool), typedOutput: null, unticked: [] }
  // Goes through `withValue` for each field because typing can also reset an output name that was
  // typed before.
  for (const [field, text] of Object.entries(typed)) form = withValue(tool, form, field, text)
  // `withValue` takes a field out of `unticked` when its text changes, so the unticked fields are
  // put in after the typing.
  return planTool(tool, { ...form, unticked }, pipeline, session)
}

// `picked` and `lazy` get `_result` because selected rows or a database table rule out replacing
// the input. `elev_mask` gets it because the derived name equals the field `v`. In the last case
// `n` is typed after `out`, which drops `mine`; `mutate` keeps `safe`, as it would otherwise aim
// at `df`.
test.each<[string, ToolValues, string]>([
  ['mutate', {}, ''],
  ['mutate', { ds: 'df' }, 'df'],
  ['mutate', { ds: 'my df' }, '`my df`'],
  ['mutate', { ds: 'lst$df' }, 'lst$df'],
  ['mutate', { ds: 'picked' }, 'picked_result'],
  ['mutate', { ds: 'lazy' }, 'lazy_result'],
  ['mutate', { ds: 'df', out: 'safe', expr: '1' }, 'safe'],
  ['raster-mask', { r: 'elev', v: 'elev_mask' }, 'elev_mask_result'],
  ['freq-table', { ds: 'a_freq', col: 'a' }, 'a_freq_result'],
  ['head', { ds: 'picked' }, 'picked_head'],
  ['head', { ds: 'df', out: 'mine' }, 'mine'],
  ['head', { ds: 'df', out: 'mine', n: '2' }, 'df_head'],
])('%s %j assigns to "%s"', (id, typed, output) => {
  expect(filled(id, typed).output).toBe(output)
})

test('a tool works in place again with all rows, but never at the start of a pipeline', () => {
  const whole = filled('mutate', { ds: 'picked' }, null, ['ds'])
  // The tick is gone, so no copy is made and the output is `picked` itself. The piped name is
  // derived with `startsPipeline` set and still gets its suffix.
  expect([whole.output, whole.prelude, whole.piped?.finalOutputName]).toEqual(['picked', [], 'picked_result'])
})

test('every fresh form shows a statement', () => {
  // The `s` flag lets the lookahead cross line breaks, so an `undefined` further down a long body
  // fails too.
  for (const { id } of ALL_TOOLS) expect(filled(id, {}).body, id).toMatch(/^result <- (?!.*undefined)/s)
})

test.each([
  ['cast-type', 'dplyr::mutate(data, col = as.character(col))'],
  ['sf-transform', 'sf::st_transform(sf_data, crs = 4326)'],
  ['sf-cast', 'sf::st_cast(sf_data, "POINT")'],
  ['raster-project', 'terra::project(raster, "EPSG:4326", method = "bilinear")'],
])('where nothing has to be guarded, %s writes %s', (id, code) => {
  const { body, plain } = filled(id, {})
  // Tools without a plain variant are compared by their ordinary body.
  expect(plain?.body ?? body).toBe(`result <- ${code}`)
})

test('only a cast that replaces its column is refused for a value that R cannot read', () => {
  const cast = { ds: 'df', col: 'day', totype: 'Date' }
  const inPlace = filled('cast-type', cast)
  expect(inPlace.body).toBe('df <- dplyr::mutate(df, day = tervik_convert(day, "Date"))')
  const [step] = inPlace.piped?.steps ?? []
  // The same form as a pipeline step writes to `df_result` instead of `df`, so unreadable values
  // become NA here and aren't refused.
  expect(step?.pipeStep).toBe('dplyr::mutate(day = tervik_convert(day, "Date", unreadable = NA))')
  expect(step?.columnsAfter([])).toEqual([{ name: 'day', type: 'Date' }])
  const { body, plain } = filled('cast-type', { ...cast, out: 'dated' })
  expect(body).toContain('"Date", unreadable = NA)')
  // as.Date() would not say that it blanked one.
  expect(plain?.condition).not.toContain('unreadable')
  // In the session `long` differs from `df` only in its name and its 2,000,000 rows. No plain body
  // is offered here, so only the guarded code would run.
  expect(filled('cast-type', { ds: 'long', col: 'n', totype: 'numeric', out: 'numbers' }).plain).toBeUndefined()
})

test.each<[string, Partial<FilterCondition>, isComplete: boolean]>([
  ['a > ""', { col: 'a', op: '>' }, false],
  ['a == b', { col: 'a', rhsType: 'column', rhsCol: 'b' }, true],
  ['a == ``', { col: 'a', rhsType: 'column' }, false],
  ['name == ""', { col: 'name' }, true],
  ['a %in% c()', { col: 'a', op: '%in%', rhsType: 'set' }, true],
])('%s stands in the preview, and can be run or piped: %j %s', (test, condition, isComplete) => {
  // The first condition is complete, so a refusal can only come from the second one.
  const { body, refusal, piped } = filled('filter-rows', {
    ds: 'df',
    conds: conds({ col: 'd', rhsVal: '1' }, condition),
  })
  expect(body).toBe(`df_filtered <- dplyr::filter(df,\n  d == 1,\n  ${test})`)
  expect([refusal === undefined, piped !== undefined]).toEqual([isComplete, isComplete])
})

test.each<[string, ToolValues, string]>([
  ['sf-add-area', {}, 'a, b c, d, area'],
  ['mutate', { colname: 'x y', expr: 'ifelse(a == 1, yes = ",", 2)' }, 'a, b c, d, x y'],
  ['trim-ws', { col: 'a' }, 'a, b c, d'],
  ['select-columns', { cols: 'd, b c' }, 'd, b c'],
  ['remove-columns', { cols: 'a, b c' }, 'd'],
  ['rename-column', { old: 'b c', new: 'e`f' }, 'a, e`f, d'],
  ['count', { col: 'a' }, 'a, n'],
  ['group-summarize', { groupcol: 'd', newcol: 'x' }, 'd, x'],
  ['pivot-longer', { cols: 'a, d' }, 'b c, name, value'],
  ['separate', { col: 'a', into: 'p, q' }, 'p, q, b c, d'],
  ['sf-union-dissolve', {}, 'geometry'],
])('after %s %j the next step is offered %s', (id, typed, offered) => {
  const steps = filled(id, { ds: 'df', ...typed }).piped?.steps ?? []
  expect(
    predictColumns(steps, COLUMNS)
      .map(({ name }) => name)
      .join(', '),
  ).toBe(offered)
})

test.each([
  [[], 'integer(0)'],
  [[4], '5'],
  [[3, 1, 2, 2], '2:4'],
  [[0, 1, 2, 5, 7, 8], 'c(1:3, 6, 8:9)'],
])('the rows %j are %s in R', (rows, code) => {
  // Positions are sorted, freed of duplicates and moved up by one: 3, 1, 2, 2 becomes 1, 2, 3 and
  // then `2:4`.
  expect(compressIndicesR(rows)).toBe(code)
})
