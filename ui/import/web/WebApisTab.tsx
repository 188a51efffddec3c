import { useState } from 'react'
import { API_PROVIDERS, providersByCategory } from '../providers'
import { ApiConnectorBrowser } from './ApiConnectorBrowser'

export function WebApisTab({ onClose }: { onClose(): void }) {
  const [chosen, setChosen] = useState(API_PROVIDERS[0])
  return (
    <>
      <nav aria-label="Providers" className="flex flex-none flex-wrap gap-x-6 gap-y-1.5 border-b px-4 py-2">
        {providersByCategory().map(({ category, providers }) => (
          <fieldset key={category} className="flex flex-wrap gap-1">
            <legend className="pb-0.5 font-semibold text-2xs text-muted uppercase tracking-wider">{category}</legend>
            {providers.map((provider) => (
              <button
                key={provider.id}
                type="button"
                title={provider.description}
                aria-pressed={provider === chosen}
                className="h-6 rounded-md border px-2 text-soft transition-colors hover:bg-hover aria-pressed:border-accent/60 aria-pressed:bg-pick aria-pressed:text-fg"
                onClick={() => setChosen(provider)}
              >
                {provider.label}
              </button>
            ))}
          </fieldset>
        ))}
      </nav>
      {chosen ? (
        <ApiConnectorBrowser key={chosen.id} provider={chosen} onClose={onClose} />
      ) : (
        <p className="p-10 text-center text-muted">No API providers configured.</p>
      )}
    </>
  )
}
