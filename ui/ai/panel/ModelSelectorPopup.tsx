import { Check, ChevronDown } from 'lucide-react'
import { Popover } from 'radix-ui'
import { useRef, useState } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { ErrorLine } from '@/core/components/fields'
import { OptionRows } from '@/core/components/OptionList'
import { SearchBox } from '@/core/components/Panel'
import { RefreshButton } from '@/core/components/RefreshButton'
import { containing, useOptionList } from '@/core/components/use-option-list'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { fetchLocalModels, type LocalModelList } from '../local-models'
import { isLocalProvider, localApiKey, localBaseUrl, PROVIDER_MODELS } from '../providers'
import { useAiStore } from '../store'

/** A local server's last list stays while it is asked for a new one. */
function useModels(provider: string) {
  const [listed, setListed] = useState<LocalModelList>({ models: [...(PROVIDER_MODELS[provider] ?? [])] })
  const [isFetching, setFetching] = useState(false)
  const newest = useRef<Promise<LocalModelList>>(null)

  async function refresh() {
    const { keys } = useApiKeysStore.getState()
    const asked = fetchLocalModels(provider, localBaseUrl(provider, keys), localApiKey(provider, keys))
    newest.current = asked
    setFetching(true)
    const answer = await asked
    if (newest.current !== asked) return
    setListed(answer)
    setFetching(false)
  }
  return { ...listed, isFetching, refresh: isLocalProvider(provider) ? refresh : undefined }
}

/** The model button and its list. Give it the provider as its key: one provider's models are no use to the next. */
export function ModelSelectorPopup({ provider }: { provider: string }) {
  const current = useAiStore((s) => s.currentModel())
  const { models, error, isFetching, refresh } = useModels(provider)
  const [filter, setFilter] = useState('')
  const list = useOptionList({ items: containing(models, filter, String), onPick: useAiStore.getState().setModel })
  const note = isFetching ? 'Fetching models…' : !error && list.items.length === 0 && 'No models match.'

  function open() {
    setFilter('')
    list.open(Math.max(models.indexOf(current), 0))
    void refresh?.()
  }

  return (
    <Popover.Root open={list.isOpen} onOpenChange={(opens) => (opens ? open() : list.close())}>
      <Popover.Trigger asChild>
        <Button variant="ghost" size="xs" title={current} className="min-w-0 flex-initial gap-1 text-soft">
          <span className="truncate">{current || 'Select model'}</span>
          <ChevronDown />
        </Button>
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content align="start" sideOffset={4} collisionPadding={6} className="floating z-60 w-66 p-1 text-xs">
          <div className="mb-1 flex items-center gap-1">
            <SearchBox
              {...list.inputProps}
              // The focus may go on to the refresh button.
              onBlur={undefined}
              className="flex-1"
              placeholder="Filter models..."
              value={filter}
              onChange={(text) => {
                setFilter(text)
                list.open()
              }}
            />
            {refresh && <RefreshButton busy={isFetching} onClick={refresh} />}
          </div>
          {note && <p className="px-2 text-muted leading-6">{note}</p>}
          <ErrorLine className="px-2 py-1">{error}</ErrorLine>
          <div id={list.id} role="listbox" aria-label="Models">
            <OptionRows list={list}>
              {(model) => (
                <>
                  <span title={model} className={cn('flex-1 truncate', model === current && 'text-accent')}>
                    {model}
                  </span>
                  {model === current && <Check className="size-3.5 text-accent" />}
                </>
              )}
            </OptionRows>
          </div>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}
