export type VarType = 'num' | 'int' | 'chr' | 'fct' | 'date' | 'lgl' | 'oth'

const PATTERNS: readonly [VarType, RegExp][] = [
  ['num', /^(numeric|double)$/i],
  ['int', /^integer$/i],
  ['chr', /^character$/i],
  ['fct', /^(factor|ordered)$/i],
  ['date', /date|posix|time/i],
  ['lgl', /^logical$/i],
]

/** The short type of a column of this R class. */
export const getVarType = (rType: string): VarType => PATTERNS.find(([, pattern]) => pattern.test(rType))?.[0] ?? 'oth'

export const isNumericType = (type?: VarType) => type === 'num' || type === 'int' || type === 'date'
export const isCatType = (type?: VarType) => type === 'chr' || type === 'fct' || type === 'lgl'

export type Columns = readonly { name: string; type: string }[]

/** Undefined when there is no such column. */
export function typeOfColumn(columns: Columns, name: string): VarType | undefined {
  const column = columns.find((candidate) => candidate.name === name)
  return column && getVarType(column.type)
}

// Fixed colours: a family of types looks the same in every theme.
const [BLUE, ORANGE] = ['#4493f8', '#f0883e']

export const TYPE_BADGE: Record<VarType, string> = {
  num: BLUE,
  int: BLUE,
  chr: ORANGE,
  fct: ORANGE,
  date: '#3fb950',
  lgl: '#bc8cff',
  oth: '#8b949e',
}
