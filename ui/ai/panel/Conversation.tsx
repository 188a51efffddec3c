/*
 * Shows an invitation while there is nothing to read, and otherwise the finished messages with the
 * growing reply below them. The growing text is read by a component of its own, so a new piece
 * redraws that bubble and not the list. Scrolling follows the measured sizes, not the messages.
 */
import { Bot } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { EmptyState } from '@/core/components/Panel'
import { useThemeStore } from '@/core/themes/store'
import { themeOf } from '@/core/themes/themes'
import { useAiStore } from '../store'
import { AiChatMessage } from './AiChatMessage'

export function Conversation({ objectCount }: { objectCount: number }) {
  // A reply that streams before any message is stored counts as a conversation too.
  const isEmpty = useAiStore((s) => s.messages.length === 0 && !s.isStreaming)
  if (!isEmpty) return <Messages />
  const objects = `${objectCount} object${objectCount === 1 ? '' : 's'} in environment`
  return (
    <EmptyState
      icon={Bot}
      title="Ask anything about your data or R code."
      hint={objectCount === 0 ? 'No objects loaded yet' : objects}
    />
  )
}

/** Code in a reply has the colours that it has in the editor. */
function useSyntaxColours() {
  const { rules } = useThemeStore((s) => themeOf(s.current).editorThemeDef)
  return Object.fromEntries(rules.map(({ token, foreground }) => [`--syntax-${token}`, `#${foreground}`]))
}

function Messages() {
  const messages = useAiStore((s) => s.messages)
  const isStreaming = useAiStore((s) => s.isStreaming)
  const content = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    const viewport = content.current?.parentElement
    if (!content.current || !viewport) return
    // At once: a smooth scroll that is begun anew in every frame never gets going.
    const observer = new ResizeObserver(() => viewport.scrollTo({ top: viewport.scrollHeight }))
    // The content grows with each piece, and the viewport changes with the panel; either would
    // leave the end out of sight. An observer also reports once when it starts, so the log opens
    // at its end.
    observer.observe(content.current)
    observer.observe(viewport)
    return () => observer.disconnect()
  }, [])

  return (
    <div
      role="log"
      aria-label="Conversation"
      aria-busy={isStreaming}
      className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]"
    >
      <div ref={content} className="flex flex-col gap-2 py-2 pl-2" style={useSyntaxColours()}>
        {messages.map(({ id, role, content }) => (
          <AiChatMessage key={id} from={role} content={content} />
        ))}
        {isStreaming && <StreamingReply />}
      </div>
    </div>
  )
}

/** Pieces arrive far faster than frames, so the reply is looked at once a frame. */
function StreamingReply() {
  // Starts with what has come so far, for a panel that is opened in the middle of a reply.
  const [text, setText] = useState(useAiStore.getState().streamingContent)
  useEffect(() => {
    let frame = 0
    const draw = () => {
      frame = 0
      setText(useAiStore.getState().streamingContent)
    }
    const schedule = () => {
      // 0 means that no frame is booked. While one is, further changes book no other, and `draw`
      // resets the number so that the next change can.
      frame ||= requestAnimationFrame(draw)
    }
    const unsubscribe = useAiStore.subscribe(schedule)
    // Catches a piece that came between the first drawing and the subscription.
    schedule()
    return () => {
      unsubscribe()
      cancelAnimationFrame(frame)
    }
  }, [])
  return <AiChatMessage from="assistant" content={text} isStreaming />
}
