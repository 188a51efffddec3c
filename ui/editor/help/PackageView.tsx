/*
 * Draws a package's page from data the view already holds, so nothing is fetched while it renders
 * or while the filter narrows the exports. A click on a vignette or an export starts a request and
 * hands its promise to open, which the parent supplies.
 */
import { BookOpen, Package } from 'lucide-react'
import { useState } from 'react'
import { Input } from '@/core/components/fields'
import { Chip, Chips, Link, Page, PageTitle, Section } from './page-parts'
import { docView, vignetteView } from './requests'
import type { OpenView, ViewOf } from './views'

export function PackageView({ view, open }: { view: ViewOf<'package'>; open: OpenView }) {
  const { pkg, title, description, functions, vignettes } = view
  const [filter, setFilter] = useState('')
  // Matching ignores case and looks anywhere in the name: "PLOT" keeps both "ggplot" and
  // "plot_map". An empty filter keeps all names. The section's title counts functions rather than
  // shown, so its number stays put while typing.
  const shown = functions.filter((name) => name.toLowerCase().includes(filter.toLowerCase()))

  const filterBox = (
    <Input
      aria-label="Filter exports"
      placeholder="filter..."
      className="h-6 w-32"
      value={filter}
      onChange={(event) => setFilter(event.target.value)}
    />
  )

  return (
    <Page>
      <header className="space-y-1.5">
        <PageTitle aside={title}>{pkg}</PageTitle>
        <p className="wrap-anywhere">{description}</p>
      </header>
      {vignettes.length > 0 && (
        <Section title="Vignettes" icon={BookOpen}>
          {vignettes.map((vignette) => (
            <Link key={vignette.name} className="flex" onClick={() => open(vignetteView(pkg, vignette.name))}>
              {vignette.title || vignette.name}
            </Link>
          ))}
        </Section>
      )}
      <Section title={`Exports (${functions.length})`} icon={Package} aside={filterBox}>
        <Chips>
          {shown.map((name) => (
            <Chip key={name} className="font-mono" onClick={() => open(docView(name, pkg))}>
              <span className="truncate">{name}</span>
            </Chip>
          ))}
        </Chips>
      </Section>
    </Page>
  )
}
