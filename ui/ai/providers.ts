import { isDecimal } from '@/core/decimal'

/** The user's service keys, server addresses and overrides by id. */
type Keys = Readonly<Record<string, string>>

export type CloudProvider = { id: string; label: string; keyId: string; keyDesc: string; keyPlaceholder: string }

export const CLOUD_PROVIDERS: readonly CloudProvider[] = [
  {
    id: 'anthropic',
    label: 'Anthropic',
    keyId: 'anthropic',
    keyDesc: 'From console.anthropic.com → API Keys',
    keyPlaceholder: 'sk-ant-...',
  },
  {
    id: 'openai',
    label: 'OpenAI',
    keyId: 'openai',
    keyDesc: 'From platform.openai.com → API Keys',
    keyPlaceholder: 'sk-...',
  },
  {
    id: 'google',
    label: 'Google Gemini',
    keyId: 'google_gemini',
    keyDesc: 'From aistudio.google.com → Get API key',
    keyPlaceholder: 'AIza...',
  },
]

export type LocalProvider = {
  id: string
  label: string
  urlKeyId: string
  apiKeyId: string
  defaultUrl: string
  transport: 'ollama' | 'openai'
  description: string
  /** What to say when the running server lists no model. */
  modelHint: string
}

function local(id: string, label: string, port: number, description: string, modelHint: string): LocalProvider {
  const transport = id === 'ollama' ? 'ollama' : 'openai'
  const defaultUrl = `http://localhost:${port}${transport === 'openai' ? '/v1' : ''}`
  return { id, label, urlKeyId: `${id}_url`, apiKeyId: `${id}_key`, defaultUrl, transport, description, modelHint }
}

export const LOCAL_PROVIDERS: readonly LocalProvider[] = [
  local(
    'ollama',
    'Ollama',
    11434,
    'Ollama native API. Start with `ollama serve`.',
    'Ollama is running but no models are installed. Run: ollama pull llama3.1',
  ),
  local(
    'lmstudio',
    'LM Studio',
    1234,
    'Enable the local server in LM Studio’s Developer tab.',
    'LM Studio is running but no model is loaded. Load a model in LM Studio first.',
  ),
  local(
    'llamacpp',
    'llama.cpp',
    8080,
    'Run `llama-server -m model.gguf`. Set an API key if you used --api-key.',
    'llama.cpp is running but reported no model.',
  ),
  local(
    'jan',
    'Jan',
    1337,
    'Enable “Local API Server” in Jan → Settings → Advanced.',
    'Jan is running but no model is loaded.',
  ),
  local(
    'localai',
    'LocalAI',
    8080,
    'LocalAI OpenAI-compatible server. Add an API key if you configured one.',
    'LocalAI is running but no models are installed.',
  ),
  local(
    'vllm',
    'vLLM',
    8000,
    'Run `vllm serve <model>`. Set the API key if you passed --api-key.',
    'vLLM is running but reported no model.',
  ),
  local(
    'sglang',
    'SGLang',
    30000,
    'Run `python -m sglang.launch_server`. Set the API key if you passed --api-key.',
    'SGLang is running but reported no model.',
  ),
  local(
    'mistralrs',
    'mistral.rs',
    1234,
    'Run `mistralrs-server --port 1234 ...`.',
    'mistral.rs is running but reported no model.',
  ),
  local(
    'xinference',
    'Xinference',
    9997,
    'Run `xinference-local`, then launch a model from its UI.',
    'Xinference is running but no model is launched.',
  ),
  local('openllm', 'OpenLLM', 3000, 'Run `openllm serve <model>`.', 'OpenLLM is running but reported no model.'),
]

export const LOCAL_PROVIDER_MAP: ReadonlyMap<string, LocalProvider> = new Map(
  LOCAL_PROVIDERS.map((row) => [row.id, row]),
)

/** The models offered per provider. A local server is asked for its own. */
export const PROVIDER_MODELS: Readonly<Record<string, readonly string[]>> = {
  anthropic: [
    'claude-opus-5-6',
    'claude-opus-5-5',
    'claude-sonnet-5-6',
    'claude-haiku-5-5',
    'claude-opus-4-6',
    'claude-sonnet-4-6',
    'claude-haiku-4-5-20251001',
  ],
  openai: ['gpt-6-sol', 'gpt-6.1-terra', 'gpt-6-luna'],
  google: ['gemini-pro-latest', 'gemini-flash-latest', 'gemini-flash-lite-latest'],
  ...Object.fromEntries(LOCAL_PROVIDERS.map(({ id }) => [id, []])),
}

export const PROVIDER_LABELS: Readonly<Record<string, string>> = Object.fromEntries([
  ...CLOUD_PROVIDERS.map(({ id, label }) => [id, label]),
  ...LOCAL_PROVIDERS.map(({ id, label }) => [id, `${label} (Local)`]),
])

/** The context windows of the cloud models, in tokens; also of those no longer offered that may still be chosen. */
const CONTEXT_SIZES: Readonly<Record<string, number>> = {
  'claude-opus-5-6': 1_000_000,
  'claude-opus-5-5': 1_000_000,
  'claude-sonnet-5-6': 1_000_000,
  'claude-haiku-5-5': 1_000_000,
  'gpt-6-sol': 1_050_000,
  'gpt-6.1-terra': 1_050_000,
  'gpt-6-luna': 1_050_000,
  'gemini-pro-latest': 1_048_576,
  'gemini-flash-latest': 1_048_576,
  'gemini-flash-lite-latest': 1_048_576,
  'claude-opus-4-6': 1_000_000,
  'claude-sonnet-4-6': 200_000,
  'claude-haiku-4-5-20251001': 200_000,
  'gpt-4.1': 1_000_000,
  'gpt-4o': 128_000,
  'gpt-4o-mini': 128_000,
}

export const isLocalProvider = (provider: string) => LOCAL_PROVIDER_MAP.has(provider)

export const withoutFinalSlash = (url: string) => url.replace(/\/$/, '')

export function localBaseUrl(provider: string, keys: Keys): string {
  const row = LOCAL_PROVIDER_MAP.get(provider)
  return row ? keys[row.urlKeyId]?.trim() || row.defaultUrl : ''
}

export function localApiKey(provider: string, keys: Keys): string {
  const row = LOCAL_PROVIDER_MAP.get(provider)
  return (row && keys[row.apiKeyId]?.trim()) ?? ''
}

export const localCtxKeyId = (provider: string) => `${provider}_ctx`

/** The context window that the user has set for a local server. */
export function localCtxOverride(provider: string, keys: Keys): number | null {
  const text = keys[localCtxKeyId(provider)]?.trim() ?? ''
  const size = isDecimal(text) ? Number(text) : 0
  return size > 0 && size < Infinity ? Math.floor(size) : null
}

export const getContextSize = (model: string) => CONTEXT_SIZES[model] ?? 128_000

/** For a local server the user's word counts first, then what the server has reported. */
export function resolveContextSize(provider: string, model: string, keys: Keys, detected?: number | null): number {
  if (!isLocalProvider(provider)) return getContextSize(model)
  return localCtxOverride(provider, keys) ?? (detected && detected > 0 ? detected : getContextSize(model))
}
