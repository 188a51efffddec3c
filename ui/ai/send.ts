/** The way of one message, from the box to the stored reply. It goes on when the panel is closed. */
import { rClient } from '@/core/r/client'
import { fetchEnvironments } from '@/core/r/environments'
import { errorMessage } from '@/core/r/errors'
import { consoleError, echoCode } from '@/core/r/run'
import { hideSecrets } from '@/core/secrets'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { useEnvironmentStore } from '@/core/stores/environment'
import { flushConsole, useSessionStore } from '@/core/stores/session'
import { buildSystemPrompt, truncateForModel, withoutServersObjects } from './context'
import { CLOUD_PROVIDERS, localApiKey, localBaseUrl, PROVIDER_LABELS } from './providers'
import { type ChatMessage, chatMessage, useAiStore } from './store'
import { type SendMessageOptions, sendMessage } from './wire/send-message'

type Send = {
  text: string
  contextSize: number
  /** The text has become a message, and the box may let go of it. */
  onAccepted(): void
  mayRunCode?: boolean
}

/** The send in progress. One that was stopped may still get answers, and finds here that they aren't wanted. */
let current: Send | null = null

export function stopSend(): void {
  current = null
  useAiStore.getState().cancelStream()
}

export function switchAutopilotOff(): void {
  useAiStore.getState().setAutoPilot(false)
  if (current?.mayRunCode) stopSend()
}

export const loadSettings = () => Promise.all([useAiStore.getState().init(), useApiKeysStore.getState().init()])

/** Providers refuse a blank message, which a failure leaves, and a conversation that begins with a reply. */
function conversationFor(stored: readonly ChatMessage[], question: ChatMessage): ChatMessage[] {
  const messages = [...stored.filter(({ id, content }) => id !== question.id && content.trim() !== ''), question]
  return messages.slice(messages.findIndex(({ role }) => role === 'user'))
}

/** Not `runCode`: to that a lost R is an error like any other, and the model would go on in a new, empty one. */
async function runForModel(code: string, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted()
  echoCode(code, { history: false })
  const reply = await rClient.execute(code, signal).catch((failure) => {
    if (failure !== signal.reason) throw new Error(errorMessage(failure))
    useSessionStore.getState().addConsoleEntry('info', 'The assistant was stopped before its code could run.')
    throw failure
  })
  // The output has already come over the socket.
  if (!reply.success) consoleError(reply.error)
  const result = reply.success ? reply.output : [reply.output?.trimEnd(), reply.error].filter(Boolean).join('\n')
  return truncateForModel(hideSecrets(result) || '(no output)')
}

/** Where the message goes, as the settings stand now. */
function chosenModel() {
  const { provider, currentModel, autoPilotEnabled } = useAiStore.getState()
  const { keys } = useApiKeysStore.getState()
  const cloud = CLOUD_PROVIDERS.find(({ id }) => id === provider)
  const apiKey = (cloud && keys[cloud.keyId]) ?? ''
  return {
    lacksKey: cloud !== undefined && apiKey === '',
    provider,
    model: currentModel(),
    apiKey,
    localUrl: localBaseUrl(provider, keys),
    localApiKey: localApiKey(provider, keys),
    autoPilot: autoPilotEnabled,
  }
}

async function streamReply(send: Send, request: Omit<SendMessageOptions, 'onChunk'>): Promise<void> {
  const { beginStream, appendStreamChunk, setTokenUsage, finalizeStream } = useAiStore.getState()
  const stream = beginStream()
  const { signal } = stream
  // The text after a run begins a paragraph: glued to the sentence before, a heading or a code fence would be none.
  let gap = ''
  try {
    await sendMessage({
      ...request,
      signal,
      onChunk(text) {
        if (current === send) appendStreamChunk(gap + text)
        gap = ''
      },
      onUsage: (used, total) => current === send && setTokenUsage(used, total),
      onToolCall({ code }) {
        if (useAiStore.getState().streamingContent !== '') gap = '\n\n'
        return runForModel(code, signal)
      },
    })
  } catch (failure) {
    // A server that has reported a failure may go on sending.
    stream.abort()
    if (current === send) useAiStore.setState({ sendError: hideSecrets(String(failure)) })
  }
  if (current === send) finalizeStream(useAiStore.getState().streamingContent)
}

async function deliver(send: Send): Promise<void> {
  await loadSettings()
  if (current !== send) return
  const { lacksKey, ...choice } = chosenModel()
  if (lacksKey) {
    const sendError = `${PROVIDER_LABELS[choice.provider]} API key not set. Add it in Settings → AI Assistant.`
    return useAiStore.setState({ sendError })
  }
  useAiStore.setState({ sendError: null, isGathering: true })
  send.mayRunCode = choice.autoPilot

  const held = useEnvironmentStore.getState().environments
  const environments = (await fetchEnvironments({ inBackground: true })) ?? held
  if (current !== send) return
  const question = chatMessage('user', send.text)
  useAiStore.getState().addMessage(question)
  send.onAccepted()

  flushConsole()
  const listing = withoutServersObjects(environments, useEnvironmentStore.getState().systemNames)
  const { consoleHistory } = useSessionStore.getState()
  const systemPrompt = await buildSystemPrompt(send.text, listing, consoleHistory, choice.autoPilot)
  if (current !== send) return
  const messages = conversationFor(useAiStore.getState().messages, question)
  await streamReply(send, { ...choice, contextSize: send.contextSize, messages, systemPrompt })
}

/** Does nothing with a blank text, or while another send is in progress. */
export async function handleSend(input: string, contextSize: number, onAccepted: () => void): Promise<void> {
  const send = { text: input.trim(), contextSize, onAccepted }
  if (send.text === '' || current) return
  current = send
  try {
    await deliver(send)
  } finally {
    if (current === send) stopSend()
  }
}
