import { CodeBlock } from '@/core/components/CodeBlock'

/** Takes the shown text of the code, in which keys are masked. */
export function CodePane({ code }: { code: string }) {
  return (
    <div className="flex flex-none flex-col gap-1">
      <span className="text-muted">Generated R code</span>
      <CodeBlock aria-label="Generated R code">{code}</CodeBlock>
    </div>
  )
}
