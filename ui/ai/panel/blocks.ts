const FENCE = /^\s*(`{3,}(?!.*`)|~{3,})(.*)/
/** An indented line or a further item belongs to the list above it. So may a number whose dot is still to come. */
const CONTINUES = /^(\s|([-*+]|\d+[.)]?)(\s|$))/

/** Cuts Markdown at those blank lines across which nothing reaches, so that each piece can be drawn alone. */
export function splitBlocks(markdown: string): string[] {
  const blocks: string[] = []
  let block = ''
  let openFence = ''
  let followsBlank = false
  for (const line of markdown.split(/(?<=\n)/)) {
    if (followsBlank && !openFence && !CONTINUES.test(line)) {
      blocks.push(block)
      block = ''
    }
    block += line
    followsBlank = line.trim() === ''
    const [, fence = '', info = ''] = FENCE.exec(line) ?? []
    if (!openFence) openFence = fence
    else if (fence.startsWith(openFence) && info.trim() === '') openFence = ''
  }
  return [...blocks, block]
}
