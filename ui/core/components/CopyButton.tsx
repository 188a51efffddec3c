import { Check, Copy } from 'lucide-react'
import { useState } from 'react'
import { Button, type ButtonProps } from './Button'

type CopyButtonProps = ButtonProps & { text: string; confirmMs?: number }

/** Writes `text` to the clipboard and says so for a moment. The children are its label. */
export function CopyButton({ text, confirmMs = 1500, children = 'Copy', ...props }: CopyButtonProps) {
  const [copied, setCopied] = useState(false)

  function confirm() {
    setCopied(true)
    setTimeout(setCopied, confirmMs, false)
  }
  const copy = () => navigator.clipboard.writeText(text).then(confirm, () => setCopied(false))

  return (
    <Button variant="outline" size="sm" disabled={text === ''} onClick={copy} {...props}>
      {copied ? <Check className="size-3.5 text-success" /> : <Copy className="size-3.5" />}
      {copied ? 'Copied!' : children}
    </Button>
  )
}
