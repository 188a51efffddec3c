export type CompletionKind = 'object' | 'function' | 'column' | 'package' | 'argument' | 'snippet' | 'keyword'

export type Icon = { glyph: string; color: string; tip: string }

// Fixed colours: a type looks the same in every theme.
const BLUE = '#4493f8'
const GREEN = '#3fb950'
const AMBER = '#d29922'
const PURPLE = '#bc8cff'
const ORANGE = '#f0883e'
const CYAN = '#39c5cf'
const PINK = '#f778ba'
const MUTED = '#8b949e'

const GEOMETRY = /^(sfc_|sfg|spatvector|spatraster)|^(sfc|sf|geos_geometry|geometry)$/

const KIND_ICONS: Partial<Record<CompletionKind, Omit<Icon, 'tip'>>> = {
  function: { glyph: 'ƒ', color: PURPLE },
  argument: { glyph: '⌥', color: MUTED },
  package: { glyph: '▣', color: MUTED },
  snippet: { glyph: '❯', color: BLUE },
  keyword: { glyph: '◆', color: MUTED },
}

/** Without a tip of its own an icon shows the type. */
const TYPE_ICONS: readonly [types: RegExp, glyph: string, color: string, tip?: string][] = [
  [/^(numeric|double|integer|int)$/, '#', BLUE],
  [/^(character|string|glue)$/, 'A', GREEN],
  [/^(logical|boolean)$/, '⊤', AMBER],
  [/^(factor|ordered)$/, 'ᖴ', PURPLE],
  [/^complex$/, 'ℂ', BLUE],
  [/^raw$/, '▪', MUTED],
  [/^(date|posixct|posixt|posixlt|idate|difftime|yearmon|yearqtr|hms.*)$/, '◷', CYAN],
  [/^formula$/, '~', MUTED, 'formula'],
  [/^data\.frame$/, '▦', ORANGE],
  [/^(tbl_df|tbl|tibble|grouped_df)$/, '▦', CYAN, 'tibble'],
  [/^data\.table$/, '▦', GREEN, 'data.table'],
  [/^(tbl_dbi|tbl_sql|tbl_lazy)$/, '▦', PURPLE, 'lazy table'],
  [/^matrix$/, '⊞', BLUE, 'matrix'],
  [/^array$/, '⧉', BLUE, 'array'],
  [/^list$/, '☰', MUTED, 'list'],
  [/^environment$/, '❴❵', MUTED, 'environment'],
  [/^function$/, 'ƒ', PURPLE, 'function'],
]

function iconForType(lowered: string, type: string): Icon {
  const [, glyph = '●', color = MUTED, tip = type] = TYPE_ICONS.find(([types]) => types.test(lowered)) ?? []
  return { glyph, color, tip }
}

export function iconFor(kind: CompletionKind, rType = ''): Icon {
  const lowered = rType.toLowerCase()
  if (GEOMETRY.test(lowered)) return { glyph: '◈', color: PINK, tip: rType }
  const ofKind = KIND_ICONS[kind]
  return ofKind ? { ...ofKind, tip: kind } : iconForType(lowered, rType)
}
