/*
 * Draws the built-in guide: a start page with a chip for each area of the app, and one page per
 * area. The start page only reports the chosen id through onPanel; the parent decides what to show
 * next. An area's page looks up its label and icon, parses its text from GUIDE_TEXT and turns the
 * elements into JSX, blocks through drawElement and the text inside them through drawSpan.
 */
import { cn } from '@/core/components/cn'
import { Chip, Chips, Page, PageTitle, Section } from '../page-parts'
import { type GuideElement, parseGuide, type Span } from './markup'
import { findGuidePanel, type GuidePanelId, TERVIK_PANELS } from './panels'
import { GUIDE_TEXT } from './text'

export function TervikView({ onPanel }: { onPanel(panel: GuidePanelId): void }) {
  return (
    <Page>
      <header className="space-y-2">
        <PageTitle>What is Tervik?</PageTitle>
        <p>
          Tervik is an R coding environment for geographic and spatial analysis. It brings your code, its results, map
          tools and shortcuts for common tasks together in one window.
        </p>
        <p>
          Everything runs on your computer, in your own R, so your code and your data stay private, unless you ask a
          cloud model in the assistant. Pick an area below to see what it does.
        </p>
      </header>
      <Section title="App Sections">
        <Chips>
          {TERVIK_PANELS.map(({ id, label, Icon }) => (
            <Chip key={id} onClick={() => onPanel(id)}>
              <Icon className="text-accent" /> {label}
            </Chip>
          ))}
        </Chips>
      </Section>
    </Page>
  )
}

export function TervikPanelView({ panel }: { panel: GuidePanelId }) {
  const meta = findGuidePanel(panel)
  // The lookup's type includes undefined because it uses find, so this check is needed before meta
  // is read.
  if (!meta) return null
  return (
    <Page>
      <header className="flex items-center gap-3">
        <span className="grid size-9 flex-none place-items-center rounded-md border bg-canvas text-accent">
          <meta.Icon />
        </span>
        <div>
          <PageTitle>{meta.label}</PageTitle>
          <p className="text-muted">{meta.tagline}</p>
        </div>
      </header>
      <div className="space-y-2 text-muted">{parseGuide(GUIDE_TEXT[panel]).map(drawElement)}</div>
    </Page>
  )
}

/**
 * The index can serve as key because the guide's text is constant: elements are never inserted or
 * reordered within a page.
 */
function drawElement(element: GuideElement, key: number) {
  if (element.type === 'paragraph') return <p key={key}>{element.spans.map(drawSpan)}</p>
  if (element.type === 'heading') {
    return (
      <h4 key={key} className="pt-3 font-bold text-2xs text-soft uppercase tracking-wider">
        {element.text}
      </h4>
    )
  }
  // Paragraphs and headings have returned by now, which leaves the two list types and lets
  // TypeScript see items on the element.
  const List = element.type === 'steps' ? 'ol' : 'ul'
  return (
    <List key={key} className={cn('space-y-1 pl-4.5', element.type === 'steps' ? 'list-decimal' : 'list-disc')}>
      {element.items.map((spans, index) => (
        <li key={index}>{spans.map(drawSpan)}</li>
      ))}
    </List>
  )
}

/**
 * Tag and classes for each span style. "as const" keeps the tags as literal names, which JSX needs
 * to accept Tag as an element, and keeps each entry a pair.
 */
const SPAN_STYLES = {
  plain: ['span', undefined],
  bold: ['strong', 'font-semibold text-fg'],
  emphasis: ['em', 'text-accent not-italic'],
  code: ['code', 'rounded border bg-canvas px-1 font-mono text-2xs text-fg'],
} as const

function drawSpan({ style, text }: Span, key: number) {
  const [Tag, className] = SPAN_STYLES[style]
  return (
    <Tag key={key} className={className}>
      {text}
    </Tag>
  )
}
