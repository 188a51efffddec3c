/** The views that R has to be asked for. Each request gives null when R has nothing to show. */
import { rClient } from '@/core/r/client'
import type { HelpView } from './views'

/**
 * An empty list of hits is still a view; null stands for a failed search or a reply without a
 * result.
 */
export async function searchView(query: string): Promise<HelpView | null> {
  const reply = await rClient.searchHelp(query)
  return reply.success && reply.result ? { type: 'results', query, results: reply.result.results } : null
}

/**
 * Topic and package are taken from R's reply, not from the arguments, so the view names the page
 * that was found even when pkg was null.
 */
export async function docView(topic: string, pkg: string | null): Promise<HelpView | null> {
  const reply = await rClient.getHelpDoc(topic, pkg)
  if (!reply.success) return null
  const { result } = reply
  return { type: 'doc', topic: result.topic, pkg: result.package, html: result.html, examples: result.examples }
}

export async function packageView(pkg: string): Promise<HelpView | null> {
  // Both requests run at once, and a rejection of either rejects the whole view. An unsuccessful
  // reply is milder: without the overview there is no page, without the vignettes just an empty
  // list.
  const [overview, listed] = await Promise.all([rClient.getPackageInfo(pkg), rClient.getVignettes(pkg)])
  if (!overview.success) return null
  const { title, description, functions } = overview.result
  const vignettes = listed.success && listed.result ? listed.result.vignettes : []
  return { type: 'package', pkg, title, description, functions, vignettes }
}

export async function vignetteView(pkg: string, name: string): Promise<HelpView | null> {
  const reply = await rClient.getVignetteContent(pkg, name)
  return reply.success ? { type: 'vignette', pkg, name, html: reply.result.html } : null
}
