/**
 * Turns the guide's text into typed elements that can be drawn without knowing the markup. The
 * text is cut into blocks, a block's first characters decide its type, and list items and
 * paragraphs are cut further into styled spans.
 */
export type Span = { style: 'plain' | 'bold' | 'emphasis' | 'code'; text: string }

export type GuideElement =
  | { type: 'heading'; text: string }
  | { type: 'paragraph'; spans: Span[] }
  | { type: 'bullets' | 'steps'; items: Span[][] }

function parseSpans(text: string): Span[] {
  // Line breaks become spaces first, so a mark may run over two lines. The capturing group makes
  // split keep the marked pieces: "a **b**" gives "a ", "**b**" and "", which the filter drops.
  return text
    .replace(/\s+/g, ' ')
    .split(/(\*\*.+?\*\*|\*.+?\*|\{.+?\})/)
    .filter(Boolean)
    .map((piece) => {
      // Bold is tested before emphasis, since its pieces begin with "*" too.
      if (piece.startsWith('**')) return { style: 'bold', text: piece.slice(2, -2) }
      if (piece.startsWith('*')) return { style: 'emphasis', text: piece.slice(1, -1) }
      if (piece.startsWith('{')) return { style: 'code', text: piece.slice(1, -1) }
      return { style: 'plain', text: piece }
    })
}

const parseItems = (block: string, marker: RegExp) =>
  block
    .split(marker)
    .slice(1)
    .map((item) => parseSpans(item.trim()))

/**
 * Reads the guide's markup. Blank lines separate headings ("# "), lists ("- " or "1. ") and paragraphs; inside them
 * stand **bold**, *emphasis* and {code}.
 */
export function parseGuide(markup: string): GuideElement[] {
  return markup
    .trim()
    .split('\n\n')
    .map((block) => {
      if (block.startsWith('# ')) return { type: 'heading', text: block.slice(2) }
      if (block.startsWith('- ')) return { type: 'bullets', items: parseItems(block, /^- /m) }
      if (block.startsWith('1. ')) return { type: 'steps', items: parseItems(block, /^\d\. /m) }
      return { type: 'paragraph', spans: parseSpans(block) }
    })
}
