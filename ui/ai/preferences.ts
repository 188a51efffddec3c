import { createJsonFileStore, isJsonObject } from '@/core/json-file'
import { isText } from '@/core/records'
import { LOCAL_PROVIDERS } from './providers'

export type AiPreferences = {
  provider: string
  /** An empty text means that no model is chosen yet. */
  modelByProvider: Record<string, string>
  autopilotWarningDismissed: boolean
}

export const DEFAULTS: AiPreferences = {
  provider: 'anthropic',
  modelByProvider: {
    ...Object.fromEntries(LOCAL_PROVIDERS.map(({ id }) => [id, ''])),
    openai: 'gpt-6.1-terra',
    anthropic: 'claude-opus-5-5',
    google: 'gemini-flash-latest',
    ollama: 'llama3.1',
  },
  autopilotWarningDismissed: false,
}

const file = createJsonFileStore('ai-preferences.json', 'AI Prefs')

export async function loadAiPreferences(): Promise<AiPreferences> {
  const stored = await file.read()
  const modelByProvider = { ...DEFAULTS.modelByProvider }
  for (const [provider, model] of Object.entries(isJsonObject(stored.modelByProvider) ? stored.modelByProvider : {})) {
    if (isText(model)) modelByProvider[provider] = model
  }
  return {
    provider: isText(stored.provider) ? stored.provider : DEFAULTS.provider,
    modelByProvider,
    autopilotWarningDismissed: stored.autopilotWarningDismissed === true,
  }
}

export const saveAiPreferences = (changed: Partial<AiPreferences>) => file.merge(changed)
