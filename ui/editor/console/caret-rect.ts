/*
 * Finds where a text position is on screen by laying out the same text in an invisible div and
 * measuring a span that starts there.
 */
import type { CaretRect } from '../completion/completer'

const SIDES = ['top', 'right', 'bottom', 'left']
const MIRRORED_STYLES = [
  ...SIDES.flatMap((side) => [`padding-${side}`, `border-${side}-width`]),
  ...['family', 'size', 'weight', 'style'].map((aspect) => `font-${aspect}`),
  'box-sizing',
  'letter-spacing',
  'line-height',
  'text-transform',
  'text-indent',
]

/** Where a caret before the character at `position` stands on screen. A text box won't tell, so a hidden copy is measured. */
export function getTextareaCaretRect(box: HTMLTextAreaElement, position: number): CaretRect {
  // Also gives the height below: a line height of "normal" parses to NaN, and then 1.2 times the
  // font size is used, so 15px gives 18.
  const style = getComputedStyle(box)
  const mirror = document.createElement('div')
  mirror.style.cssText =
    'position:absolute;top:0;visibility:hidden;white-space:pre-wrap;overflow-wrap:break-word;overflow:hidden'
  for (const name of MIRRORED_STYLES) mirror.style.setProperty(name, style.getPropertyValue(name))
  mirror.style.width = `${box.clientWidth}px`
  const marker = document.createElement('span')
  // Holding the rest of the text lets a word split at the position wrap as a whole; at the very
  // end a dot keeps the span from being empty.
  marker.textContent = box.value.slice(position) || '.'
  mirror.append(box.value.slice(0, position), marker)

  document.body.append(mirror)
  const { left, top } = box.getBoundingClientRect()
  // Measured from the unscrolled mirror, hence the scroll correction below: box top 40, offset
  // 200, scrolled by 150 gives 90.
  const { offsetLeft, offsetTop } = marker
  mirror.remove()
  return {
    left: left + offsetLeft - box.scrollLeft,
    top: top + offsetTop - box.scrollTop,
    height: Number.parseFloat(style.lineHeight) || 1.2 * Number.parseFloat(style.fontSize),
  }
}
