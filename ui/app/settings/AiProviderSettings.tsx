/*
 * Settings for the AI provider, its key or address, and the default model. The provider in the AI
 * store decides what is shown: a cloud provider gets a key field and a fixed list of models, a
 * local one gets address and context window fields and is asked for its models. Fields and queries
 * meet in the API key store, so an edited address or key that reaches it leads to a new query.
 */
import { useCallback, useEffect } from 'react'
import { fetchLocalContextSize, fetchLocalModels } from '@/ai/local-models'
import {
  CLOUD_PROVIDERS,
  LOCAL_PROVIDER_MAP,
  LOCAL_PROVIDERS,
  type LocalProvider,
  localApiKey,
  localBaseUrl,
  localCtxKeyId,
  PROVIDER_MODELS,
} from '@/ai/providers'
import { useAiStore } from '@/ai/store'
import { ErrorLine, Select } from '@/core/components/fields'
import { useAnswer } from '@/core/components/use-answer'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { ContextWindowField, SecretField, UrlField } from './key-fields'
import { Hint, Setting } from './parts'

const options = (providers: readonly { id: string; label: string }[]) =>
  providers.map(({ id, label }) => (
    <option key={id} value={id}>
      {label}
    </option>
  ))

export function AiProviderSettings() {
  const { provider, setProvider, init } = useAiStore()
  // An effect may return only a cleanup function, so void drops the promise. Provider and keys
  // live in separate stores, and both need loading.
  useEffect(() => void Promise.all([init(), useApiKeysStore.getState().init()]), [init])

  // At most a stale preference matches neither list; then no key field shows and the model choice
  // gets an empty list. The fields below are keyed by provider id, so switching mounts new ones
  // instead of carrying one provider's local state over to another.
  const cloud = CLOUD_PROVIDERS.find(({ id }) => id === provider)
  const local = LOCAL_PROVIDER_MAP.get(provider)

  return (
    <>
      <Setting label="Provider">
        {(id) => (
          <Select id={id} value={provider} onChange={({ target }) => setProvider(target.value)}>
            {/* Without this, a stale preference would pass for the first provider, which could then not be chosen. */}
            {!cloud && !local && <option disabled>{provider}</option>}
            <optgroup label="Cloud">{options(CLOUD_PROVIDERS)}</optgroup>
            <optgroup label="Local (self-hosted)">{options(LOCAL_PROVIDERS)}</optgroup>
          </Select>
        )}
      </Setting>
      {cloud && (
        <SecretField
          key={cloud.id}
          id={cloud.keyId}
          label="API Key"
          description={cloud.keyDesc}
          placeholder={cloud.keyPlaceholder}
        />
      )}
      {local ? (
        <LocalServerSettings key={local.id} server={local} />
      ) : (
        <ModelChoice models={PROVIDER_MODELS[provider] ?? []} waiting="Loading…" />
      )}
    </>
  )
}

function LocalServerSettings({ server }: { server: LocalProvider }) {
  const { id } = server
  const address = useApiKeysStore((s) => localBaseUrl(id, s.keys))
  const key = useApiKeysStore((s) => localApiKey(id, s.keys))
  const model = useAiStore((s) => s.currentModel())
  // useCallback keeps the function the same until id, address or key changes; an inline function
  // would be a new question to useAnswer on every render.
  const listing = useAnswer(useCallback(() => fetchLocalModels(id, address, key), [id, address, key]))
  // Depends on the model as well, so choosing another one asks for the context size again, while
  // the list of models above is not fetched anew.
  const detected = useAnswer(
    useCallback(() => fetchLocalContextSize(id, address, key, model), [id, address, key, model]),
  )

  return (
    <>
      <Hint>{server.description}</Hint>
      <UrlField id={server.urlKeyId} placeholder={server.defaultUrl} />
      {server.transport === 'openai' && (
        <SecretField
          id={server.apiKeyId}
          label="API Key (optional)"
          description="Only needed if you started the server with an API key."
          placeholder="leave blank if none"
        />
      )}
      <ContextWindowField id={localCtxKeyId(id)} detected={detected} />
      <ModelChoice models={listing?.models ?? []} error={listing?.error} waiting={`Connecting to ${server.label}…`} />
    </>
  )
}

function ModelChoice({ models, error, waiting }: { models: readonly string[]; error?: string; waiting: string }) {
  const current = useAiStore((s) => s.currentModel())
  // A chosen model that the list lacks is put in front, so the select can show it: with "a" chosen
  // and "b", "c" listed, it offers "a", "b", "c". An empty choice adds nothing.
  const offered = current === '' || models.includes(current) ? models : [current, ...models]
  return (
    <Setting label="Default Model">
      {(id) => {
        // Comes before the test for an empty list, or a failed query without models would look as
        // if it were still waiting.
        if (error) return <ErrorLine className="min-h-7">{error}</ErrorLine>
        // Tests models, not offered, which would already hold the current model before any answer
        // has come.
        if (models.length === 0) return <p className="min-h-7 text-muted">{waiting}</p>
        return (
          <Select id={id} value={current} onChange={({ target }) => useAiStore.getState().setModel(target.value)}>
            {options(offered.map((model) => ({ id: model, label: model })))}
          </Select>
        )
      }}
    </Setting>
  )
}
