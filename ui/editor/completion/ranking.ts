/**
 * Scores labels against a typed prefix and returns the best of them in order. fuzzyMatch rates one
 * label, or gives null when a character can't be found; rank puts each match at its place in a
 * short list, and compare alone decides what goes before what.
 */
export type Match = {
  score: number
  /** Positions of the label's characters that matched. */
  matched: number[]
}

type Rankable = { id: string; label: string; bias: number }

const MAX_RESULTS = 60
/** Prefix matches score at least this; scattered matches stay below it. */
const STRONG_SCORE = 500

function startsWord(label: string, i: number): boolean {
  const before = label.charAt(i - 1)
  return i === 0 || before === '.' || before === '_' || (/[a-z]/.test(before) && /[A-Z]/.test(label.charAt(i)))
}

export function fuzzyMatch(query: string, label: string): Match | null {
  // With nothing typed all labels tie at 0, so bias, length and alphabet decide.
  if (query === '') return { score: 0, matched: [] }
  const lowerQuery = query.toLowerCase()
  const lowerLabel = label.toLowerCase()
  if (lowerLabel.startsWith(lowerQuery)) {
    const matched = query.split('').map((_, i) => i)
    return { score: (label.startsWith(query) ? 1000 : 900) - label.length, matched }
  }

  const matched: number[] = []
  let points = 0
  let previous = -1
  for (const char of lowerQuery) {
    const i = lowerLabel.indexOf(char, previous + 1)
    if (i < 0) return null
    // "gb" in "group_by" earns 1 + 4 for each letter, as both start a word; less 0.05 * 8 that
    // makes 9.6.
    points += 1 + (previous >= 0 && i === previous + 1 ? 3 : 0) + (startsWord(label, i) ? 4 : 0)
    matched.push(i)
    previous = i
  }
  return { score: points - 0.05 * label.length, matched }
}

const collator = new Intl.Collator()

type Scored<T> = { candidate: T; match: Match }

function compare({ candidate: a, match: x }: Scored<Rankable>, { candidate: b, match: y }: Scored<Rankable>): number {
  // A strong match beats a weak one by its score, so bias comes first only between two weak ones.
  const bothWeak = x.score < STRONG_SCORE && y.score < STRONG_SCORE
  return (
    (bothWeak ? a.bias - b.bias : 0) ||
    y.score - x.score ||
    a.bias - b.bias ||
    a.label.length - b.label.length ||
    collator.compare(a.label, b.label)
  )
}

/** The best matches for the prefix, best first. Only they are kept sorted: a session knows thousands of names. */
export function rank<T extends Rankable>(candidates: readonly T[], prefix: string): (T & Match)[] {
  const best: Scored<T>[] = []
  const seen = new Set<string>()
  for (const candidate of candidates) {
    const match = fuzzyMatch(prefix, candidate.label)
    if (!match) continue
    const scored = { candidate, match }
    // An equal candidate goes behind those already placed; -1 + 1 puts a new best at the front.
    const place = best.findLastIndex((other) => compare(other, scored) <= 0) + 1
    if (place >= MAX_RESULTS || seen.has(candidate.id)) continue
    seen.add(candidate.id)
    best.splice(place, 0, scored)
    if (best.length > MAX_RESULTS) best.pop()
  }
  return best.map(({ candidate, match }) => ({ ...candidate, ...match }))
}
