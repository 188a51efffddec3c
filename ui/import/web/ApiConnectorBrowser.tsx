/*
 * Leads from a server down the provider's cascade of levels to one resource, which is then
 * previewed and loaded. The only state of its own is the server id and the list of choices; the
 * selection, the plan and the code are derived from them again on each render. A choice cuts off
 * what was chosen below it, and the one on the last level opens the resource. Its metadata
 * completes the plan, from which the code is built, and the footer hands that plan to the loader,
 * whose error, busy state and question are shown here.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { useSpatialStore } from '@/layers/spatial-store'
import { LoadFooter } from '../LoadFooter'
import { CapacityDialog } from './CapacityDialog'
import type { ApiProvider, LevelSelection } from './contract'
import { canLoad, type ImportPlan, importCode } from './import-plan'
import { LevelPicker } from './LevelPicker'
import { ResourcePane } from './ResourcePane'
import { ServerPicker } from './ServerPicker'
import { getServerStore } from './servers'
import { useLoad } from './use-load'
import { useResource } from './use-resource'

/** One level's value. A level lists again whenever the one above is chosen, which `turn` tells. */
type Choice = { key: string; value: string; turn: string }

/**
 * The choices { key: 'a', value: 'x' } and { key: 'b', value: 'y' } become { a: 'x', b: 'y' }; the
 * turns are left out.
 */
const selectionOf = (choices: Choice[]): LevelSelection =>
  Object.fromEntries(choices.map(({ key, value }) => [key, value]))

type BrowserProps = {
  provider: ApiProvider
  /** Scrolls away with the form, which needs the room in a low window. */
  header: ReactNode
  onClose(): void
}

export function ApiConnectorBrowser({ provider, header, onClose }: BrowserProps) {
  const { cascade } = provider
  const { servers, init, addServer, removeServer } = useStore(getServerStore(provider.id, provider.builtinServers))
  const [serverId, setServerId] = useState<string>()
  // Filled from the top without gaps, so choices[0] belongs to cascade[0]. The turn of the entry
  // above is part of a picker's key: a new one mounts the picker afresh, even if the same value
  // was chosen again.
  const [choices, setChoices] = useState<Choice[]>([])
  const mapView = useSpatialStore((s) => s.viewBbox)
  // The first server stands in until one is chosen, and again once the chosen one is gone. With an
  // empty list there is none.
  const server = servers.find(({ id }) => id === serverId) ?? servers[0]
  const ctx = { baseUrl: server?.baseUrl ?? '', apiKeys: useApiKeysStore((s) => s.keys) }
  const resource = useResource(provider, ctx)
  const loader = useLoad(onClose)

  useEffect(() => void init(), [init])

  const sel = selectionOf(choices)
  const metadata = resource.metadata.value
  // Without metadata there is no plan, hence no code and nothing to load. The form is spread
  // first, so it can't override the fields after it.
  const plan: ImportPlan | undefined = metadata && { ...resource.form, provider, ctx, sel, metadata, mapView }
  const code = plan && importCode(plan)

  // Takes all the choices that remain, not just the new one. In a cascade of three levels, two
  // choices clear the resource and the third opens it. The selection is made from `chosen`, as
  // `choices` still holds the old list until the next render.
  function choose(chosen: Choice[], label = '') {
    setChoices(chosen)
    loader.reset()
    if (chosen.length < cascade.length) resource.clear()
    else void resource.open(selectionOf(chosen), label)
  }

  // Choices belong to one server, so another one drops them. The comparison is with the server in
  // use, since the first may be in use without its id having been set. No id means back to the
  // first.
  function chooseServer(id?: string) {
    if (id !== server?.id) choose([])
    setServerId(id)
  }

  // Tries a new address by listing the first level there, with the current keys and nothing
  // selected.
  const verify = (baseUrl: string) => provider.listLevel(cascade[0]?.key ?? '', {}, { ...ctx, baseUrl })

  return (
    <>
      <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        {header}
        <div className="flex flex-col gap-2 px-4 py-3">
          <p className="text-soft">{provider.description}</p>
          <ServerPicker
            servers={servers}
            chosen={server}
            onChoose={chooseServer}
            onAdd={(name, url) => addServer(name, url, verify)}
            onRemove={(id) => {
              removeServer(id)
              chooseServer()
            }}
          />
          <div key={ctx.baseUrl} className="flex items-start gap-3">
            {cascade.map((level, depth) => (
              <LevelPicker
                key={`${level.key} ${choices[depth - 1]?.turn}`}
                level={level}
                waitsFor={choices.length < depth ? cascade[depth - 1] : undefined}
                value={sel[level.key]}
                canRefresh={depth === 0}
                list={() => provider.listLevel(level.key, sel, ctx)}
                onChoose={(value, label) =>
                  choose([...choices.slice(0, depth), { key: level.key, value, turn: crypto.randomUUID() }], label)
                }
              />
            ))}
          </div>
        </div>
        {choices.length === cascade.length ? (
          <ResourcePane resource={resource} plan={plan} code={code?.shown} />
        ) : (
          <p className="px-4 py-10 text-center text-muted">Pick a server and work down the list to load data.</p>
        )}
      </div>
      <LoadFooter
        error={loader.error}
        busy={loader.busy}
        canLoad={plan !== undefined && code !== undefined && canLoad(plan, code)}
        onLoad={() => plan && loader.load(plan)}
        onCancel={onClose}
      />
      {loader.question && <CapacityDialog {...loader.question} />}
    </>
  )
}
