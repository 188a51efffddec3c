/*
 * Lists basemaps in titled groups, lets the user pick one, and takes API keys for the providers
 * that need them. The active card is computed from the override in the basemap store and the
 * current theme; a click writes back to that override and closes the dialog. Keys live in a store
 * of their own, which is initialised whenever the dialog opens, and a group's lock, key entry and
 * "Connected" line all follow from it.
 */
import { Check } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { SecretInput } from '@/core/components/SecretInput'
import { Note, Section } from '@/core/controls/Section'
import { StyleDialog } from '@/core/controls/StyleDialog'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { useBasemapStore } from '@/core/themes/basemap-store'
import { useThemeStore } from '@/core/themes/store'
import { BasemapCard } from './BasemapCard'
import {
  activeBasemapId,
  type BasemapDefinition,
  CARTO_DEFS,
  ESRI_DEFS,
  type KeyedProvider,
  MAPBOX_DEFS,
  MAPTILER_DEFS,
  NONE_DEF,
  OFM_DEFS,
  STADIA_DEFS,
  STREETS_DEFS,
} from './basemaps'

/**
 * A set apiKeyId is what marks a group as keyed: it selects the four-column grid and brings in the
 * lock and the key entry.
 */
type Group = { name: string; defs: readonly BasemapDefinition[]; apiKeyId?: KeyedProvider }

const FREE_GROUPS: readonly Group[] = [
  { name: 'CARTO', defs: CARTO_DEFS },
  { name: 'OpenFreeMap', defs: OFM_DEFS },
  { name: 'Streets & Topography', defs: STREETS_DEFS },
  { name: 'ESRI', defs: ESRI_DEFS },
  { name: 'No Basemap', defs: [NONE_DEF] },
]

const KEYED_GROUPS: readonly Group[] = [
  { name: 'Mapbox', defs: MAPBOX_DEFS, apiKeyId: 'mapbox' },
  { name: 'MapTiler', defs: MAPTILER_DEFS, apiKeyId: 'maptiler' },
  { name: 'Stadia Maps', defs: STADIA_DEFS, apiKeyId: 'stadia' },
]

function KeyEntry({ name, apiKeyId }: { name: string; apiKeyId: KeyedProvider }) {
  const [typed, setTyped] = useState('')
  const key = typed.trim()
  // Blanks trim to an empty string, so pressing Enter on them stores nothing, just as the button
  // is disabled then.
  const connect = () => key && useApiKeysStore.getState().setKey(apiKeyId, key)
  return (
    <div className="grid grid-cols-[1fr_auto] gap-2">
      <SecretInput
        aria-label={`${name} API key`}
        placeholder={`Enter ${name} API key`}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
        onKeyDown={(event) => event.key === 'Enter' && connect()}
      />
      <Button size="sm" disabled={!key} onClick={connect}>
        Connect
      </Button>
    </div>
  )
}

type ProviderGroupProps = Group & { activeId: string; onSelect(id: string): void }

function ProviderGroup({ name, defs, apiKeyId, activeId, onSelect }: ProviderGroupProps) {
  // A free group has no apiKeyId and so is never locked. A keyed one is locked while its key is
  // missing or empty, and storing a key through KeyEntry unlocks it without further wiring.
  const locked = useApiKeysStore(({ keys }) => apiKeyId !== undefined && !keys[apiKeyId])
  return (
    <Section title={name}>
      <div className={cn('grid gap-2', apiKeyId ? 'grid-cols-4' : 'grid-cols-5')}>
        {defs.map((def) => (
          <BasemapCard
            key={def.id}
            def={def}
            active={def.id === activeId}
            locked={locked}
            onClick={() => onSelect(def.id)}
          />
        ))}
      </div>
      {apiKeyId && locked && <KeyEntry name={name} apiKeyId={apiKeyId} />}
      {apiKeyId && !locked && (
        <p className="flex h-7 items-center gap-1.5 text-success">
          <Check className="size-3.5" />
          Connected
        </p>
      )}
    </Section>
  )
}

function Heading({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <div className="px-4 pt-3">
      <h2 className="font-semibold text-sm">{title}</h2>
      {children}
    </div>
  )
}

export function BasemapDialog({ open, onClose }: { open: boolean; onClose(): void }) {
  const overrideId = useBasemapStore((basemap) => basemap.overrideBasemapId)
  const themeId = useThemeStore((theme) => theme.current)
  // This must stay above the early return, since React needs the same hooks in the same order on
  // each render, open or closed.
  useEffect(() => {
    if (open) void useApiKeysStore.getState().init()
  }, [open])
  if (!open) return null

  const select = (id: string) => {
    // Picking the theme's own default clears the override, so the basemap goes on following the
    // theme. In the theme "heaven", choosing carto-positron stores null, while choosing
    // carto-voyager stores that id.
    useBasemapStore.getState().setOverride(id === activeBasemapId(null, themeId) ? null : id)
    onClose()
  }
  const show = (group: Group) => (
    <ProviderGroup key={group.name} activeId={activeBasemapId(overrideId, themeId)} onSelect={select} {...group} />
  )
  return (
    <StyleDialog title="Basemap" className="max-w-170" onClose={onClose}>
      <div>
        <Heading title="Free Basemaps" />
        {FREE_GROUPS.map(show)}
      </div>
      <div>
        <Heading title="API Basemaps">
          <Note>Each provider requires a free API key. Keys are saved to Settings → API Keys.</Note>
        </Heading>
        {KEYED_GROUPS.map(show)}
      </div>
    </StyleDialog>
  )
}
