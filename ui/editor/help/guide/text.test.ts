/*
 * Checks the parser on a small sample and then the real guide pages against the layout and marks
 * they should have. The real pages are parsed once and shared by the last two tests, which only
 * read them.
 */
import { expect, test } from 'vitest'
import { parseGuide } from './markup'
import { TERVIK_PANELS } from './panels'
import { GUIDE_TEXT } from './text'

const pages = TERVIK_PANELS.map(({ id }) => parseGuide(GUIDE_TEXT[id]))

test('paragraphs, headings and both kinds of list are read with their marks', () => {
  const plain = (text: string) => ({ style: 'plain', text })
  // Covers the edge cases together: a line break between two marks, an asterisk inside code that
  // must stay literal, and an item that goes on in a second line.
  const markup = '\nPress **Run**\n*once*.\n\n# Keys\n\n- {x * y}\n- two\nlines\n\n1. first\n2. second\n'
  expect(parseGuide(markup)).toEqual([
    {
      type: 'paragraph',
      spans: [
        plain('Press '),
        { style: 'bold', text: 'Run' },
        plain(' '),
        { style: 'emphasis', text: 'once' },
        plain('.'),
      ],
    },
    { type: 'heading', text: 'Keys' },
    { type: 'bullets', items: [[{ style: 'code', text: 'x * y' }], [plain('two lines')]] },
    { type: 'steps', items: [[plain('first')], [plain('second')]] },
  ])
})

test('every page opens with two paragraphs and goes on in sections', () => {
  for (const page of pages)
    expect(page.slice(0, 3).map(({ type }) => type)).toEqual(['paragraph', 'paragraph', 'heading'])
})

// Counts what the parser produced and compares it with the marks found by searching the raw text,
// so a mark that the parser passes over shows up as a difference.
test('the markup of all pages is read completely', () => {
  const elements = pages.flat()
  const items = elements.flatMap((element) => ('items' in element ? element.items : []))
  const spans = [...items.flat(), ...elements.flatMap((element) => ('spans' in element ? element.spans : []))]
  const counts: Record<string, number> = { item: items.length }
  for (const kind of [...elements.map(({ type }) => type), ...spans.map(({ style }) => style)]) {
    counts[kind] = (counts[kind] ?? 0) + 1
  }

  const marks = (mark: RegExp) => Object.values(GUIDE_TEXT).join('\n').match(mark)?.length
  // Kinds without a counterpart here, such as plain or paragraph, are ignored by toMatchObject.
  expect(counts).toMatchObject({
    heading: marks(/^# /gm),
    item: marks(/^(-|\d+\.) /gm),
    bold: marks(/\*\*[^*]+\*\*/g),
    code: marks(/\{/g),
  })
  // A mark left unpaired would survive as a character in some span's text.
  expect(spans.filter(({ text }) => /[*{}]/.test(text))).toEqual([])
})
