import { memo } from 'react'
import { CodePane } from '@/core/components/CodeBlock'
import type { Plan } from '../plan'

/** Pieces of some 8,000 characters that end at a blank. */
const PIECES = /.{1,8000}\S*\s?/gs

/** It may list 100,000 rows: only the pieces in sight are laid out, and typing leaves them alone. */
const SelectionLine = memo(({ line }: { line: string }) => (
  <span className="block max-h-13.5 overflow-y-auto">
    {line.match(PIECES)?.map((piece, index) => (
      <span
        key={index}
        className={index > 0 ? 'block [contain-intrinsic-height:auto_100rem] [content-visibility:auto]' : 'block'}
      >
        {piece}
      </span>
    ))}
  </span>
))

export function CodePreview({ plan: { prelude, body } }: { plan: Plan }) {
  return (
    <CodePane label="Code Preview" className="max-h-[min(10rem,20vh)] min-h-15">
      {prelude.map((line, index) => (
        <SelectionLine key={index} line={line} />
      ))}
      <span className="block">{body || <span className="text-muted"># Fill in the fields above</span>}</span>
    </CodePane>
  )
}
