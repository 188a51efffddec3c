/*
 * Chooses the glyph, colour and tip that stand for a completion or an R type. `iconFor` asks three
 * sources in turn: the geometry pattern, the table by kind and, for kinds without an entry there,
 * the table by type. Types are matched in lower case, while a tip taken from the type keeps its
 * original spelling. An unknown type still gets a muted small circle, so callers always have an
 * icon to show.
 */
import {
  Binary,
  Braces,
  ChevronRight,
  CircleSmall,
  Clock,
  Copy,
  createLucideIcon,
  Diamond,
  Grid2x2,
  Hash,
  List,
  type LucideIcon,
  Option,
  Package,
  Radical,
  Shapes,
  SquareFunction,
  Table,
  Tags,
  ToggleLeft,
  Type,
} from 'lucide-react'

export type CompletionKind = 'object' | 'function' | 'column' | 'package' | 'argument' | 'snippet' | 'keyword'

export type Icon = { glyph: LucideIcon; color: string; tip: string }

// Fixed colours: a type looks the same in every theme.
const BLUE = '#4493f8'
const GREEN = '#3fb950'
const AMBER = '#d29922'
const PURPLE = '#bc8cff'
const ORANGE = '#f0883e'
const CYAN = '#39c5cf'
const PINK = '#f778ba'
const MUTED = '#8b949e'

/**
 * Drawn as a single wave, in the node format that lucide's own icons use.
 */
const Tilde = createLucideIcon('tilde', [['path', { d: 'M4 14c2-6 5-5 8-2s6 4 8-2', key: 'wave' }]])

/**
 * The first group matches by prefix, so "sfc_point" counts; the second needs the whole name, so
 * "sf" counts but "sfnetwork" does not.
 */
const GEOMETRY = /^(sfc_|sfg|spatvector|spatraster)|^(sfc|sf|geos_geometry|geometry)$/

/**
 * 'object' and 'column' have no entry, which sends them on to the icon of their type.
 */
const KIND_ICONS: Partial<Record<CompletionKind, Omit<Icon, 'tip'>>> = {
  function: { glyph: SquareFunction, color: PURPLE },
  argument: { glyph: Option, color: MUTED },
  package: { glyph: Package, color: MUTED },
  snippet: { glyph: ChevronRight, color: BLUE },
  keyword: { glyph: Diamond, color: MUTED },
}

/** Without a tip of its own an icon shows the type. */
const TYPE_ICONS: readonly [types: RegExp, glyph: LucideIcon, color: string, tip?: string][] = [
  [/^(numeric|double|integer|int)$/, Hash, BLUE],
  [/^(character|string|glue)$/, Type, GREEN],
  [/^(logical|boolean)$/, ToggleLeft, AMBER],
  [/^(factor|ordered)$/, Tags, PURPLE],
  [/^complex$/, Radical, BLUE],
  [/^raw$/, Binary, MUTED],
  [/^(date|posixct|posixt|posixlt|idate|difftime|yearmon|yearqtr|hms.*)$/, Clock, CYAN],
  [/^formula$/, Tilde, MUTED, 'formula'],
  [/^data\.frame$/, Table, ORANGE],
  [/^(tbl_df|tbl|tibble|grouped_df)$/, Table, CYAN, 'tibble'],
  [/^data\.table$/, Table, GREEN, 'data.table'],
  [/^(tbl_dbi|tbl_sql|tbl_lazy)$/, Table, PURPLE, 'lazy table'],
  [/^matrix$/, Grid2x2, BLUE, 'matrix'],
  [/^array$/, Copy, BLUE, 'array'],
  [/^list$/, List, MUTED, 'list'],
  [/^environment$/, Braces, MUTED, 'environment'],
  [/^function$/, SquareFunction, PURPLE, 'function'],
]

function iconForType(lowered: string, type: string): Icon {
  // The first matching row wins. Without a match the empty array lets the defaults apply; a row
  // without a tip takes `type`, so "POSIXct" gets the clock and the tip "POSIXct".
  const [, glyph = CircleSmall, color = MUTED, tip = type] = TYPE_ICONS.find(([types]) => types.test(lowered)) ?? []
  return { glyph, color, tip }
}

export function iconFor(kind: CompletionKind, rType = ''): Icon {
  const lowered = rType.toLowerCase()
  // Tested before the kind, so a geometry type gets its icon whatever the kind is.
  if (GEOMETRY.test(lowered)) return { glyph: Shapes, color: PINK, tip: rType }
  const ofKind = KIND_ICONS[kind]
  // For a kind with an icon of its own the tip is the kind: 'function' with type "list" shows
  // "function".
  return ofKind ? { ...ofKind, tip: kind } : iconForType(lowered, rType)
}
