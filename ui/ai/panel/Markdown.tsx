import { isValidElement, memo, type ReactNode } from 'react'
import ReactMarkdown, { type Components, type Options } from 'react-markdown'
import rehypeHighlight from 'rehype-highlight'
import remarkGfm from 'remark-gfm'
import { CopyButton } from '@/core/components/CopyButton'
import './reply.css'

function extractText(node: ReactNode): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node)
  if (Array.isArray(node)) return node.map(extractText).join('')
  return isValidElement<{ children?: ReactNode }>(node) ? extractText(node.props.children) : ''
}

/** Only web addresses open, so nothing else looks like a link. */
function Link({ href = '', children }: { href?: string; children?: ReactNode }) {
  if (!/^https?:/i.test(href)) return children
  return (
    <a href={href} title={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}

const COMPONENTS: Components = {
  a: Link,
  // Drawing an image would fetch it, and its address may hold the session's data.
  img: ({ src, alt }) => <Link href={src}>{alt || src}</Link>,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
  pre: ({ children }) => (
    <div className="group relative min-w-32">
      <pre>{children}</pre>
      <CopyButton
        size="xs"
        // The last line break is the renderer's.
        text={extractText(children).replace(/\n$/, '')}
        className="absolute top-1 right-1 select-none bg-panel opacity-0 hover:bg-line focus-visible:opacity-100 group-hover:opacity-100"
      />
    </div>
  ),
}

// Made once: as a plugin it would register all its languages for every drawing.
const highlight = rehypeHighlight()
const REHYPE_PLUGINS = [() => highlight]
// In R a single tilde makes a formula.
const REMARK_PLUGINS: Options['remarkPlugins'] = [[remarkGfm, { singleTilde: false }]]

/** HTML in the text is shown as text. */
export const Markdown = memo(function Markdown({ text }: { text: string }) {
  return (
    <ReactMarkdown remarkPlugins={REMARK_PLUGINS} rehypePlugins={REHYPE_PLUGINS} components={COMPONENTS}>
      {text}
    </ReactMarkdown>
  )
})
