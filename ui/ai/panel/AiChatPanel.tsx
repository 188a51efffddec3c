/*
 * Lays out the chat panel and hands its parts two derived values: the context size of the chosen
 * model and the names of the user's R objects. On mounting it starts loading the settings and
 * fetching the environments, and draws without waiting for either. The conversation and the
 * message box read the rest of their state from the store themselves.
 */
import { Plus, X } from 'lucide-react'
import { useCallback, useEffect, useMemo } from 'react'
import { Button } from '@/core/components/Button'
import { ErrorLine } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { Panel, PanelHeader } from '@/core/components/Panel'
import { Tooltip } from '@/core/components/Tooltip'
import { useAnswer } from '@/core/components/use-answer'
import { fetchEnvironments } from '@/core/r/environments'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { useEnvironmentStore } from '@/core/stores/environment'
import { userEnvironments, withoutServersObjects } from '../context'
import { fetchLocalContextSize } from '../local-models'
import { localApiKey, localBaseUrl, localCtxOverride, resolveContextSize } from '../providers'
import { loadSettings } from '../send'
import { useAiStore } from '../store'
import { AutopilotToggle } from './AutopilotToggle'
import { Conversation } from './Conversation'
import { MessageBox } from './MessageBox'
import { ModelSelectorPopup } from './ModelSelectorPopup'
import { TokenBar } from './TokenBar'

function useContextSize(provider: string): number {
  const model = useAiStore((s) => s.currentModel())
  const keys = useApiKeysStore((s) => s.keys)
  // The function changes only with the provider, the model or the keys, so `useAnswer` isn't
  // handed a new one at each drawing.
  const detect = useCallback(async () => {
    // A size set by the user makes the question to the server needless.
    if (localCtxOverride(provider, keys) !== null) return null
    return fetchLocalContextSize(provider, localBaseUrl(provider, keys), localApiKey(provider, keys), model)
  }, [provider, model, keys])
  return resolveContextSize(provider, model, keys, useAnswer(detect))
}

function useObjectNames(): string[] {
  const environments = useEnvironmentStore((s) => s.environments)
  const systemNames = useEnvironmentStore((s) => s.systemNames)
  // Built here and not in a selector, which would return a new array at each call. The server's
  // own objects go first, then the search path. A name found in two environments stands twice, and
  // counts twice.
  return useMemo(() => {
    const entries = userEnvironments(withoutServersObjects(environments, systemNames))
    return entries.flatMap(({ objects }) => objects.map(({ name }) => name))
  }, [environments, systemNames])
}

export function AiChatPanel() {
  // Actions are taken without subscribing. The state below is picked field by field, so the pieces
  // of a streaming reply don't redraw the whole panel.
  const { toggleOpen, clearMessages } = useAiStore.getState()
  const provider = useAiStore((s) => s.provider)
  const used = useAiStore((s) => s.tokenUsage.used)
  const sendError = useAiStore((s) => s.sendError)
  const contextSize = useContextSize(provider)
  const objectNames = useObjectNames()

  useEffect(() => {
    void loadSettings()
    void fetchEnvironments({ inBackground: true })
  }, [])

  // The `key` on the model selector mounts it anew when the provider changes, so none of its own
  // state is carried over to another provider.
  return (
    <Panel label="AI Assistant">
      <PanelHeader title="AI Assistant">
        <IconButton icon={X} label="Close panel" onClick={toggleOpen} />
      </PanelHeader>
      <div className="flex h-8 flex-none items-center gap-1.5 border-b px-1.5">
        <ModelSelectorPopup key={provider} provider={provider} />
        <TokenBar used={used} total={contextSize} />
        <Tooltip text="New conversation">
          <Button variant="ghost" size="xs" className="gap-1" onClick={clearMessages}>
            <Plus />
            New
          </Button>
        </Tooltip>
      </div>
      <Conversation objectCount={objectNames.length} />
      <div className="flex flex-none flex-col gap-1.5 border-t p-2 pt-1.5">
        <AutopilotToggle />
        <ErrorLine className="max-h-24 overflow-y-auto px-1.5">{sendError}</ErrorLine>
        <MessageBox objectNames={objectNames} contextSize={contextSize} />
      </div>
    </Panel>
  )
}
