/*
 * Parses WKT by recursive descent into a draft. The leading keyword picks a reader, which pulls
 * marks, numbers and nested lists out of one shared scanner and returns the draft's parts. The
 * scanner's position only moves forward, so the parse functions must run in the order of the text.
 * Each of them gives up by throwing, and the entry point turns that one error type into null and
 * lets others through.
 */
import { DECIMAL } from '@/core/decimal'
import type { GeometryFamily } from '@/core/geometry-family'
import {
  type DraftPart,
  type DraftPath,
  EPS,
  type GeometryDraft,
  isPathExplicitlyClosed,
  type LngLat,
  samePos,
  straightPath,
} from './draft'

export type ParsedWkt = { draft: GeometryDraft; family: GeometryFamily }

class RefusedWkt extends Error {}

/**
 * The return type `never` lets this stand inside an expression, as in `?? refuse()`, without
 * widening the type of the value.
 */
function refuse(): never {
  throw new RefusedWkt()
}

/**
 * The sticky flag makes a pattern match exactly at `lastIndex`, so unexpected text is never
 * skipped over.
 */
const KEYWORD = /\s*([a-z]+)/iy
const NUMBER = new RegExp(`\\s*([+-]?${DECIMAL})`, 'iy')
const MARKS = { '(': /\s*(\()/y, ')': /\s*(\))/y, ',': /\s*(,)/y }

class Scanner {
  private at = 0

  constructor(private readonly text: string) {}

  private match(pattern: RegExp): string | undefined {
    // The patterns are shared by all scanners, so the place must be set before each use. A miss
    // leaves `at` unmoved, and the caller can try something else there.
    pattern.lastIndex = this.at
    const found = pattern.exec(this.text)
    if (found) this.at = pattern.lastIndex
    return found?.[1]
  }

  /** The word that stands next in upper case, or the empty text. */
  keyword(): string {
    return this.match(KEYWORD)?.toUpperCase() ?? ''
  }

  take(mark: keyof typeof MARKS): boolean {
    return this.match(MARKS[mark]) !== undefined
  }

  position(): LngLat {
    // Array elements are evaluated left to right, so x is read before y. A third number is not
    // noticed here; it fails where the caller expects a comma or a closing parenthesis.
    return [Number(this.match(NUMBER) ?? refuse()), Number(this.match(NUMBER) ?? refuse())]
  }

  list<T>(member: (scanner: Scanner) => T): [T, ...T[]] {
    if (!this.take('(')) refuse()
    const members: [T, ...T[]] = [member(this)]
    while (this.take(',')) members.push(member(this))
    return this.take(')') ? members : refuse()
  }

  atEnd(): boolean {
    return this.text.slice(this.at).trim() === ''
  }
}

const parsePointList = (scanner: Scanner) => scanner.list(() => scanner.position())

function parsePoint(scanner: Scanner, bareAllowed: boolean): LngLat {
  // The members of a MULTIPOINT may be written `1 2` or `(1 2)`, even mixed in one list; a POINT
  // needs its parentheses.
  if (!scanner.take('(')) return bareAllowed ? scanner.position() : refuse()
  const position = scanner.position()
  return scanner.take(')') ? position : refuse()
}

function parseLine(scanner: Scanner): DraftPath {
  const points = parsePointList(scanner)
  return points.length >= 2 ? straightPath(points) : refuse()
}

/** One segment can't hold a full circle, so an arc that returns to its start becomes two halves. */
function arcsOf(start: LngLat, via: LngLat, end: LngLat): { via: LngLat; end: LngLat }[] {
  if (!samePos(start, end)) return [{ via, end }]
  // The middle point is taken to lie opposite the start. From (0, 0) via (2, 0) the centre is (1,
  // 0) and the offset (1, 0), so the halves pass through (1, 1) to (2, 0) and through (1, -1) back
  // to (0, 0).
  const [cx, cy] = [(start[0] + via[0]) / 2, (start[1] + via[1]) / 2]
  const [dx, dy] = [via[0] - cx, via[1] - cy]
  // A middle point on the start leaves no radius to build a circle from.
  if (Math.hypot(dx, dy) <= EPS) refuse()
  return [
    { via: [cx - dy, cy + dx], end: via },
    { via: [cx + dy, cy - dx], end },
  ]
}

function parseCircular(scanner: Scanner): DraftPath {
  const points = parsePointList(scanner)
  if (points.length < 3) refuse()
  const path: DraftPath = { vertices: [points[0]], segments: [] }
  const point = (i: number) => points[i] ?? refuse()
  // Arcs share their end points, so each step of two reads start, via and end. An even number of
  // points leaves the last arc without an end, which `point` refuses.
  for (let i = 1; i < points.length; i += 2) {
    for (const { via, end } of arcsOf(point(i - 1), point(i), point(i + 1))) {
      path.vertices.push(end)
      path.segments.push({ kind: 'arc', via })
    }
  }
  return path
}

function joinPaths(path: DraftPath, next: DraftPath): DraftPath {
  const [end, start] = [path.vertices.at(-1), next.vertices[0]]
  if (!end || !start || !samePos(end, start)) refuse()
  // The shared vertex is kept once, so that there is still one segment fewer than vertices.
  return { vertices: path.vertices.concat(next.vertices.slice(1)), segments: path.segments.concat(next.segments) }
}

/**
 * Passing false refuses a compound curve inside another.
 */
const parseCompound = (scanner: Scanner) => scanner.list(() => parseCurveComponent(scanner, false)).reduce(joinPaths)

function parseCurveComponent(scanner: Scanner, compoundAllowed = true): DraftPath {
  const keyword = scanner.keyword()
  if (keyword === '' || keyword === 'LINESTRING') return parseLine(scanner)
  if (keyword === 'CIRCULARSTRING') return parseCircular(scanner)
  return keyword === 'COMPOUNDCURVE' && compoundAllowed ? parseCompound(scanner) : refuse()
}

/** A ring is stored open, unless an arc closes it: the implicit edge is always straight. */
function normalizeRing(ring: DraftPath): DraftPath {
  if (!isPathExplicitlyClosed(ring)) refuse()
  if (ring.segments.at(-1) !== 'line') return ring
  // Vertex and segment go together: a ring of four points with three lines is stored as three
  // vertices and two segments.
  return { vertices: ring.vertices.slice(0, -1), segments: ring.segments.slice(0, -1) }
}

function parsePolygonBody(scanner: Scanner, parseRing: (scanner: Scanner) => DraftPath): DraftPart {
  const [exterior, ...holes] = scanner.list(() => normalizeRing(parseRing(scanner)))
  return { exterior, holes }
}

function parsePolygons(scanner: Scanner, keywords: readonly string[], parseRing: (scanner: Scanner) => DraftPath) {
  // A member without a keyword reads as the empty text, so '' in `keywords` is what admits a bare
  // body.
  return scanner.list(() => (keywords.includes(scanner.keyword()) ? parsePolygonBody(scanner, parseRing) : refuse()))
}

const openParts = (...paths: DraftPath[]): DraftPart[] => paths.map((exterior) => ({ exterior, holes: [] }))

/**
 * Curved types share the family of their straight counterparts; the arcs live in the segments
 * alone. All points of a MULTIPOINT go into a single part, while each line or polygon gets its
 * own.
 */
const READERS: Record<string, [GeometryFamily, (scanner: Scanner) => DraftPart[]]> = {
  POINT: ['POINT', (s) => openParts(straightPath([parsePoint(s, false)]))],
  MULTIPOINT: ['MULTIPOINT', (s) => openParts(straightPath(s.list(() => parsePoint(s, true))))],
  LINESTRING: ['LINESTRING', (s) => openParts(parseLine(s))],
  CIRCULARSTRING: ['LINESTRING', (s) => openParts(parseCircular(s))],
  COMPOUNDCURVE: ['LINESTRING', (s) => openParts(parseCompound(s))],
  MULTILINESTRING: ['MULTILINESTRING', (s) => s.list(parseLine).flatMap((path) => openParts(path))],
  MULTICURVE: ['MULTILINESTRING', (s) => s.list(parseCurveComponent).flatMap((path) => openParts(path))],
  POLYGON: ['POLYGON', (s) => [parsePolygonBody(s, parseLine)]],
  CURVEPOLYGON: ['POLYGON', (s) => [parsePolygonBody(s, parseCurveComponent)]],
  MULTIPOLYGON: ['MULTIPOLYGON', (s) => parsePolygons(s, ['', 'POLYGON'], parseLine)],
  MULTISURFACE: ['MULTIPOLYGON', (s) => parsePolygons(s, ['', 'POLYGON', 'CURVEPOLYGON'], parseCurveComponent)],
}

/** Reads two-dimensional WKT with circular curves. Anything else (Z, M, EMPTY, an SRID, collections) gives null. */
export function parseWktToDraft(wkt: string): ParsedWkt | null {
  const scanner = new Scanner(wkt)
  try {
    const [family, readParts] = READERS[scanner.keyword()] ?? refuse()
    const parts = readParts(scanner)
    return scanner.atEnd() ? { draft: { parts }, family } : null
  } catch (error) {
    if (error instanceof RefusedWkt) return null
    throw error
  }
}
