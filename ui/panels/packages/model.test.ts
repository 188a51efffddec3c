/*
 * Checks which suggestions filterSuggestions returns and in what order.
 */
import { expect, test } from 'vitest'
import { filterSuggestions } from './model'

const suggested = (text: string, names: string[], chosen: string[] = []) =>
  filterSuggestions(
    text,
    names.map((name) => ({ name, title: null })),
    chosen,
  ).map(({ name }) => name)

// Here 'GGally' matches in spite of its case, and 'aggregation' comes last because it only
// contains the text.
test('names that begin with the text come first, and chosen ones not at all', () => {
  const names = ['ggplot2', 'aggregation', 'ggmap', 'sf', 'GGally']
  expect(suggested('gg', names, ['ggmap'])).toEqual(['GGally', 'ggplot2', 'aggregation'])
  expect(suggested('', names)).toEqual([])
})

// Nine names match, and 'zoo' moves from last to first, so 'hz' is the one cut.
test('the best eight are kept, not the first', () => {
  expect(suggested('z', [...'abcdefgh'].map((letter) => `${letter}z`).concat('zoo')).join()).toBe(
    'zoo,az,bz,cz,dz,ez,fz,gz',
  )
})
