/*
 * Renders the start page of the help panel, with an introduction, package chips and tips. The
 * popular packages are a fixed list, while the loaded ones are asked of R after mounting, so that
 * section appears once a reply has named some.
 */
import { useEffect, useState } from 'react'
import { rClient } from '@/core/r/client'
import { settled } from '@/core/r/run'
import { Chip, Chips, Link, Page, PageTitle, Section } from './page-parts'
import { packageView } from './requests'
import type { OpenView } from './views'

/**
 * The list spans two lines of source; splitting on any run of whitespace swallows the line break
 * and indent.
 */
const POPULAR_PACKAGES = `ggplot2 dplyr tidyr sf terra data.table lubridate stringr purrr readr tibble forcats ggthemes
  scales leaflet tmap sp raster stats base utils graphics`.split(/\s+/)

/**
 * R attaches these by default, so they would say nothing about the session. They are left out of
 * the loaded list alone; base or stats may still be among the popular ones.
 */
const ALWAYS_LOADED = new Set(['base', 'utils', 'datasets', 'methods', 'grDevices', 'graphics', 'stats'])

const QUICK_TIPS = [
  'Search for any R function or topic using the search box above.',
  'Click a package name to see its exports and vignettes.',
  'Use "Run Examples" to run a function\'s examples in the console.',
]

async function loadedPackages(): Promise<string[]> {
  const reply = await settled(rClient.listEnvironments())
  // An entry "package:sf" yields "sf"; a name without the prefix, such as ".GlobalEnv", yields an
  // empty array, which flatMap drops. A failed reply counts as no packages, which hides the
  // section and shows no error.
  const packages = reply.success ? reply.environments.flatMap(({ name }) => /^package:(.+)/.exec(name)?.[1] ?? []) : []
  return packages.filter((name) => !ALWAYS_LOADED.has(name))
}

export function HomeView({ open }: { open: OpenView }) {
  const [loaded, setLoaded] = useState<string[]>([])
  // Asked once per mount, so a package attached while the page is open does not appear until the
  // page is mounted again.
  useEffect(() => {
    void loadedPackages().then(setLoaded)
  }, [])

  const chips = (packages: string[]) => (
    <Chips>
      {packages.map((pkg) => (
        <Chip key={pkg} onClick={() => open(packageView(pkg))}>
          {pkg}
        </Chip>
      ))}
    </Chips>
  )

  return (
    <Page>
      <header className="space-y-1.5">
        <PageTitle aside="— Your R workspace for spatial analysis">Tervik</PageTitle>
        <p>Write code, explore maps, build charts, and analyze geographic data — all from one desktop app.</p>
        <Link onClick={() => open({ type: 'tervik' })}>Learn about Tervik →</Link>
      </header>
      {loaded.length > 0 && <Section title="Loaded Packages">{chips(loaded)}</Section>}
      <Section title="Popular Packages">{chips(POPULAR_PACKAGES)}</Section>
      <Section title="Quick Tips">
        {QUICK_TIPS.map((tip) => (
          <p key={tip} className="pl-2.5 -indent-2.5 text-muted">
            • {tip}
          </p>
        ))}
      </Section>
    </Page>
  )
}
