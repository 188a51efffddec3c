/*
 * Draws one message as a bubble: the user's text just as it was typed, the assistant's through
 * `Markdown`. Its props are plain values, so the memo spares finished messages while a reply
 * grows.
 */
import { memo } from 'react'
import { cn } from '@/core/components/cn'
import type { ChatMessage } from '../store'
import { splitBlocks } from './blocks'
import { Markdown } from './Markdown'

type Props = { from: ChatMessage['role']; content: string; isStreaming?: boolean }

const BUBBLE = 'wrap-break-word max-w-9/10 select-text rounded-lg px-2.5 py-1.5 text-xs'

export const AiChatMessage = memo(function AiChatMessage({ from, content, isStreaming = false }: Props) {
  if (from === 'user') {
    return (
      <article aria-label="You" className={cn(BUBBLE, 'self-end whitespace-pre-wrap bg-pick')}>
        {content}
      </article>
    )
  }
  // Of a growing reply only the last block is parsed anew. A finished one is parsed whole, for its footnotes' sake.
  const blocks = isStreaming ? splitBlocks(content) : [content]
  // Blocks are keyed by their place, so one that keeps both place and text is spared by the memo
  // of `Markdown`. A reply without text shows the pulsing bar while it streams and `No reply`
  // afterwards.
  return (
    <article aria-label="Assistant" className={cn(BUBBLE, 'self-start border bg-panel')}>
      <div className="reply">
        {blocks.map((block, index) => (
          <Markdown key={index} text={block} />
        ))}
      </div>
      {isStreaming && <div className="my-0.5 h-3.5 w-1.5 animate-pulse bg-accent" />}
      {!isStreaming && content.trim() === '' && <p className="text-muted italic">No reply</p>}
    </article>
  )
})
