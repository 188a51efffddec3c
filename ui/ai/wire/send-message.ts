import { isText } from '@/core/records'
import { getContextSize, LOCAL_PROVIDER_MAP, PROVIDER_MODELS } from '../providers'
import type { ChatMessage } from '../store'
import { sendAnthropic } from './anthropic'
import type { Exchange, ToolCall } from './exchange'
import { sendGoogle } from './google'
import { sendOllama } from './ollama'
import { sendOpenAICompatible } from './openai'

export type SendMessageOptions = {
  provider: string
  model: string
  /** Of a cloud provider. */
  apiKey: string
  localUrl?: string
  localApiKey?: string
  contextSize?: number
  /** Oldest first, ending with the user's new message. */
  messages: readonly ChatMessage[]
  systemPrompt: string
  autoPilot: boolean
  onChunk(text: string): void
  onToolCall?(call: ToolCall): Promise<string>
  onUsage?(used: number, total: number): void
  signal?: AbortSignal
}

/** Some servers want the header even when they check no key. */
const NO_KEY = 'not-needed'

/** The models on offer reason unasked, and refuse tools while they do. Older ones may refuse the field. */
const openAIsToolSettings = (model: string) =>
  PROVIDER_MODELS.openai?.includes(model) ? { reasoning_effort: 'none' } : {}

function route(exchange: Exchange, { provider, apiKey, localUrl, localApiKey }: SendMessageOptions): Promise<void> {
  if (provider === 'anthropic') return sendAnthropic(exchange, apiKey)
  if (provider === 'google') return sendGoogle(exchange, apiKey)
  if (provider === 'openai') {
    const withTools = openAIsToolSettings(exchange.model)
    return sendOpenAICompatible(exchange, 'https://api.openai.com/v1', apiKey, withTools)
  }
  const server = LOCAL_PROVIDER_MAP.get(provider)
  if (!server) throw new Error(`Unsupported provider: ${provider}`)
  const baseUrl = localUrl?.trim() || server.defaultUrl
  if (server.transport === 'ollama') return sendOllama(exchange, baseUrl)
  return sendOpenAICompatible(exchange, baseUrl, localApiKey || NO_KEY)
}

/** Sends a conversation and gives the whole reply. In autopilot it asks again until the model calls no more tool. */
export async function sendMessage(options: SendMessageOptions): Promise<string> {
  const { model, systemPrompt, signal, contextSize = getContextSize(model) } = options
  let reply = ''
  const exchange: Exchange = {
    model,
    systemPrompt,
    signal,
    messages: options.messages.map(({ role, content }) => ({ role, content })),
    runTool: options.autoPilot ? options.onToolCall : undefined,
    reply: () => reply,
    say(piece) {
      if (!isText(piece) || piece === '') return
      reply += piece
      options.onChunk(piece)
    },
    countTokens: (used) => options.onUsage?.(used, contextSize),
  }
  await route(exchange, options)
  return reply
}
