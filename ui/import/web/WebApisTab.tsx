/*
 * Puts the provider chips above the connector browser and swaps the browser when another chip is
 * pressed. The pick is the state held here; the chips are handed down as the browser's header, so
 * they are drawn inside it.
 */
import { useState } from 'react'
import { API_PROVIDERS, providersByCategory } from '../providers'
import { ApiConnectorBrowser } from './ApiConnectorBrowser'
import type { ApiProvider } from './contract'

export function WebApisTab({ onClose }: { onClose(): void }) {
  // Stays undefined until a chip is pressed. Autofocus compares with this and not with `chosen`,
  // so the default provider's chip doesn't grab the focus at first.
  const [picked, setPicked] = useState<ApiProvider>()
  const chosen = picked ?? API_PROVIDERS[0]
  if (!chosen) return <p className="p-10 text-center text-muted">No API providers configured.</p>
  const chips = (
    <nav aria-label="Providers" className="flex flex-wrap gap-x-6 gap-y-1.5 border-b px-4 py-2">
      {providersByCategory().map(({ category, providers }) => (
        <fieldset key={category} className="flex flex-wrap gap-1">
          <legend className="pb-0.5 font-semibold text-2xs text-muted uppercase tracking-wider">{category}</legend>
          {providers.map((provider) => (
            <button
              key={provider.id}
              type="button"
              // biome-ignore lint/a11y/noAutofocus: the bar is made anew with each browser, and the pressed chip keeps the focus
              autoFocus={provider === picked}
              title={provider.description}
              aria-pressed={provider === chosen}
              className="h-6 rounded-md border px-2 text-soft transition-colors hover:bg-hover aria-pressed:border-accent/60 aria-pressed:bg-pick aria-pressed:text-fg"
              onClick={() => setPicked(provider)}
            >
              {provider.label}
            </button>
          ))}
        </fieldset>
      ))}
    </nav>
  )
  // The key makes React mount a new browser for another provider id, so no selection or form state
  // carries over.
  return <ApiConnectorBrowser key={chosen.id} provider={chosen} header={chips} onClose={onClose} />
}
