/*
 * Shows one help topic as an HTML page under a header that links to its package and can run the
 * topic's examples.
 */
import { Play } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { PanelHeader } from '@/core/components/Panel'
import { Tooltip } from '@/core/components/Tooltip'
import { runCode } from '@/core/r/run'
import { HtmlViewer } from './HtmlViewer'
import { Link } from './page-parts'
import { packageView } from './requests'
import type { OpenView, ViewOf } from './views'

// Help pages are dark in every theme; their scroll bars should be too.
const DARK_CONTROLS =
  '<style>:root { color-scheme: dark; scrollbar-width: thin; scrollbar-color: #30363d #0f1117 }</style>'

/**
 * A topic without a package gets no link, and one without examples no button. The page itself
 * cannot run scripts, since the frame of HtmlViewer does not allow them; the examples go to R
 * through runCode instead. The style is put before the page's HTML, so it needs no change to the
 * page.
 */
export function DocView({ view: { topic, pkg, html, examples }, open }: { view: ViewOf<'doc'>; open: OpenView }) {
  const title = (
    <>
      <span className="truncate font-mono">{topic}</span>
      {pkg && <Link onClick={() => open(packageView(pkg))}>{pkg}</Link>}
    </>
  )
  return (
    <>
      <PanelHeader title={title}>
        {examples && (
          <Tooltip text="Run examples in console">
            <Button variant="ghost" size="xs" onClick={() => runCode(examples, { history: false })}>
              <Play /> Run Examples
            </Button>
          </Tooltip>
        )}
      </PanelHeader>
      <HtmlViewer html={DARK_CONTROLS + html} />
    </>
  )
}
