/*
 * Shows the console's log and keeps it cheap by replacing blocks far from the view with empty
 * boxes of about the same height. A block is drawn while it is near, among the last two, or found
 * to hold an end of the selection. Since undrawn text is not in the DOM, copying needs help: an
 * empty box carries its block's index in `data-undrawn`, by which copyUndrawnToo fetches the texts
 * from the entries.
 */
import { type ClipboardEvent, type KeyboardEvent, memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { type ConsoleEntry, useSessionStore } from '@/core/stores/session'
import { EntryLine, lineCount, shownText } from './EntryLine'

/** Entries are drawn in blocks, and only the blocks near the view: a loop may print a million lines. */
const BLOCK_SIZE = 100

const blockOf = (entries: ConsoleEntry[], index: number) => entries.slice(index * BLOCK_SIZE, (index + 1) * BLOCK_SIZE)

export function EntryList() {
  const entries = useSessionStore((session) => session.consoleHistory)
  const list = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    // In a reversed column 0 is the bottom.
    if (entries.length > 0) list.current?.scrollTo({ top: 0 })
  }, [entries])

  const blocks = Array.from({ length: Math.ceil(entries.length / BLOCK_SIZE) }, (_, index) => blockOf(entries, index))
  return (
    <div
      ref={list}
      role="log"
      aria-label="Console output"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
      tabIndex={0}
      className="flex min-h-0 flex-1 select-text flex-col-reverse overflow-y-auto px-3 py-2 font-mono text-xs"
      onKeyDown={selectAll}
      onCopy={(event) => copyUndrawnToo(event, entries)}
    >
      <div className="wrap-anywhere whitespace-pre-wrap">
        {entries.length === 0 && (
          <p className="text-muted italic">R console ready. Type code below or use the editor above.</p>
        )}
        {blocks.map((block, index) => (
          <Block key={block[0]?.id} index={index} entries={block} isNewest={index >= blocks.length - 2} />
        ))}
      </div>
    </div>
  )
}

type BlockProps = { index: number; entries: ConsoleEntry[]; isNewest: boolean }

/**
 * blockOf makes a new array on each render, so comparing the arrays would redraw every block.
 * Comparing the last entry suffices as long as a block changes by growing at its end, not by an
 * entry replaced in its middle.
 */
const sameBlock = (a: BlockProps, b: BlockProps) =>
  a.index === b.index && a.isNewest === b.isNewest && a.entries.at(-1) === b.entries.at(-1)

const Block = memo(function Block({ index, entries, isNewest }: BlockProps) {
  const block = useRef<HTMLDivElement>(null)
  const [{ isNear, height }, setSight] = useState({ isNear: false, height: 0 })

  useEffect(() => {
    const element = block.current
    if (!element) return
    const observer = new IntersectionObserver(
      (reports) => {
        const report = reports.at(-1)
        // Putting away a block that holds an end of the selection would remove the nodes the
        // selection hangs on.
        const isNear = Boolean(report?.isIntersecting) || holdsSelectionEnd(element)
        // A block that is put away keeps the height it had, so that nothing jumps.
        setSight((sight) => (isNear === sight.isNear ? sight : { isNear, height: element.offsetHeight }))
      },
      { root: element.closest('[role=log]'), rootMargin: '1000px 0px' },
    )
    observer.observe(element)
    // Set up once: both returns below give a div in the same position, so React keeps the element
    // and the observer goes on watching it.
    return () => observer.disconnect()
  }, [])

  if (isNear || isNewest) {
    return (
      <div ref={block}>
        {entries.map((entry) => (
          <EntryLine key={entry.id} entry={entry} />
        ))}
      </div>
    )
  }
  // An estimate for a block that has no measured height yet; it counts line breaks, not lines
  // wrapped by the width.
  const lines = entries.reduce((sum, { text }) => sum + lineCount(text), 0)
  return <div ref={block} data-undrawn={index} style={{ height: height || `${lines}lh` }} />
}, sameBlock)

function holdsSelectionEnd(element: Element): boolean {
  const selection = getSelection()
  return selection !== null && (element.contains(selection.anchorNode) || element.contains(selection.focusNode))
}

/**
 * Limits the shortcut to the log, where the browser would select the whole page.
 */
function selectAll(event: KeyboardEvent) {
  if (event.key !== 'a' || !(event.ctrlKey || event.metaKey)) return
  event.preventDefault()
  getSelection()?.selectAllChildren(event.currentTarget)
}

/** The browser would copy only what is drawn; a long selection also spans blocks that aren't. */
function copyUndrawnToo(event: ClipboardEvent, entries: ConsoleEntry[]) {
  const selection = getSelection()
  // getRangeAt throws when there is no range, hence the check of rangeCount.
  const selected = selection?.rangeCount ? selection.getRangeAt(0).cloneContents() : null
  // With everything selected being drawn, the browser's own copy is left to do the work.
  if (!selected?.querySelector('[data-undrawn]')) return
  // An undrawn block counts as wholly selected, while a drawn entry gives just the part inside the
  // selection. Index 0 works too, as the dataset holds the string "0", which is truthy.
  const texts = [...selected.querySelectorAll<HTMLElement>('[data-undrawn], [data-entry-type]')].flatMap(
    ({ dataset, textContent }) =>
      dataset.undrawn ? blockOf(entries, Number(dataset.undrawn)).map(shownText) : [textContent],
  )
  event.preventDefault()
  // One final newline is taken off each text, because the join adds one between them.
  event.clipboardData.setData('text/plain', texts.map((text) => text.replace(/\n$/, '')).join('\n'))
}
