/*
 * Lists forms for the tools that pick rows, by condition, join, position or spatial relation, with
 * the rows that each must pick. `where` turns one condition into the JSON text that the form
 * holds, while the other values are plain strings, numbers included. A regular expression in third
 * place means that the form has to fail, as for the column `gone`. Positions count within the
 * source itself: the `e/nc` slice ranks `BIR74[51:100]`, so its numbers run from 1 to 50, not from
 * 51.
 */
import { type Case, where } from './case'

/**
 * `st_touches` gives a list with one vector of matches for each row of `nc_m`, so a length above 0
 * marks a row that touches something in `three`. The disjoint case needs it too: a neighbour that
 * shares only a border is not disjoint and must be left out along with 1, 37 and 50.
 */
const touching = 'which(lengths(sf::st_touches(nc_m, three)) > 0)'

/** `ds` is the source, with its environment before a "/"; the check is R code for the rows, counted from 1. */
export const QUERY_CASES: Case[] = [
  ['sel-filter', { ds: 'people', conds: where('zip', '==', '01234') }, '1'],
  ['sel-filter', { ds: 'lst$cars', conds: where('cyl', 'startsWith', '6') }, 'which(mt$cyl == 6)'],
  ['sel-filter', { ds: 'mt', conds: where('gone', '==', '1') }, /gone/],
  ['sel-filter', { ds: 'visits', conds: where('at', '==', '2020-01-02 04:00') }, '2'],
  ['sel-filter', { ds: 'stored_visits', conds: where('at', '==', '2020-01-02 04:00') }, '2'],
  ['sel-semi-join', { ds: 'stored_nc', right: 'three', by: 'NAME' }, 'c(1, 37, 50)'],
  ['sel-distinct', { ds: 'stored_nc' }, '1:100'],
  ['sel-semi-join', { ds: 'people', right: 'lazy', by: 'id' }, '1:2'],
  ['sel-semi-join', { ds: 'nc_m', right: 'three', by: 'NAME, FIPS' }, 'c(1, 37, 50)'],
  ['sel-semi-join', { ds: 'twice', right: 'stored' }, '1:3'],
  ['sel-anti-join', { ds: 'nc', right: 'three' }, 'setdiff(1:100, c(1, 37, 50))'],
  ['sel-distinct', { ds: 'stored' }, '1:2'],
  ['sel-distinct', { ds: 'mt', cols: 'cyl' }, 'c(1, 3, 5)'],
  ['sel-slice', { ds: 'grouped', rows: 'c(2, 5)' }, 'c(2, 5)'],
  ['sel-slice-max', { ds: 'grouped', col: 'qsec', n: '5' }, 'sort(order(-mt$qsec)[1:5])'],
  ['sel-slice-max', { ds: 'e/nc', col: 'BIR74', n: '3', order: 'min' }, 'sort(order(nc$BIR74[51:100])[1:3])'],
  ['sel-sample', { ds: 'people', n: '400', replace: 'true' }, '1:4'],
  ['sel-st-intersects', { ds: 'spots', filter: 'strips' }, '2:3'],
  ['sel-anti-join', { ds: 'e/nc', right: 'nc', by: 'NAME' }, '1'],
  ['sel-st-intersects', { ds: 'nc_gpkg', filter: 'stored_nc' }, '1:100'],
  ['sel-st-intersects', { ds: 'disc', filter: 'disc', linearize: 'true' }, '1'],
  ['sel-st-within', { ds: 'mixed', filter: 'squares' }, '1'],
  ['sel-st-contains', { ds: 'strips', filter: 'spots' }, '1'],
  ['sel-st-covers', { ds: 'shapes', filter: 'mixed' }, '1'],
  ['sel-st-covered-by', { ds: 'nc_m', filter: 'three' }, 'c(1, 37, 50)'],
  ['sel-st-touches', { ds: 'nc_m', filter: 'three' }, touching],
  ['sel-st-crosses', { ds: 'road', filter: 'squares' }, '1'],
  ['sel-st-disjoint', { ds: 'nc_m', filter: 'three' }, `setdiff(1:100, c(1, 37, 50, ${touching}))`],
  ['sel-st-distance', { ds: 'road', filter: 'squares', dist: '599' }, '1'],
  ['sel-st-distance', { ds: 'road', filter: 'squares', dist: '601' }, '1:2'],
  ['sel-nearest', { ds: 'spots', target: 'strips', n: '2' }, '2:3'],
  ['sel-nearest', { ds: 'named_alike', target: 'strips', n: '2' }, '1:2'],
]
