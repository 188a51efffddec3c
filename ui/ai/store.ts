import { create } from 'zustand'
import { type AiPreferences, DEFAULTS, loadAiPreferences, saveAiPreferences } from './preferences'

/** The content of a reply is Markdown. */
export type ChatMessage = { id: string; role: 'user' | 'assistant'; content: string; timestamp: number }

export function chatMessage(role: ChatMessage['role'], content: string): ChatMessage {
  return { id: crypto.randomUUID(), role, content, timestamp: Date.now() }
}

type AiState = AiPreferences & {
  isOpen: boolean
  initialized: boolean
  messages: ChatMessage[]
  /** A send has begun, and R is being asked for its context. */
  isGathering: boolean
  isStreaming: boolean
  streamingContent: string
  abortController: AbortController | null
  /** Not the panel's own, so that a send that fails while the panel is closed still gets to say so. */
  sendError: string | null
  autoPilotEnabled: boolean
  tokenUsage: { used: number; total: number }

  toggleOpen: () => void
  /** Loads the preferences, once per run. */
  init: () => Promise<void>
  setProvider: (provider: string) => void
  /** Sets the model of the current provider. */
  setModel: (model: string) => void
  currentModel: () => string
  addMessage: (message: ChatMessage) => void
  clearMessages: () => void
  beginStream: () => AbortController
  appendStreamChunk: (text: string) => void
  finalizeStream: (text: string) => void
  /** Drops what has arrived of the reply. */
  cancelStream: () => void
  setAutoPilot: (on: boolean) => void
  setAutopilotWarningDismissed: (dismissed: boolean) => void
  setTokenUsage: (used: number, total: number) => void
}

const IDLE = { isGathering: false, isStreaming: false, streamingContent: '', abortController: null }

export const useAiStore = create<AiState>((set, get) => {
  const change = (changed: Partial<AiPreferences>) => {
    set(changed)
    void saveAiPreferences(changed)
  }
  return {
    ...DEFAULTS,
    ...IDLE,
    isOpen: false,
    initialized: false,
    messages: [],
    sendError: null,
    autoPilotEnabled: false,
    tokenUsage: { used: 0, total: 200_000 },

    toggleOpen: () => set((s) => (s.isOpen ? { isOpen: false, sendError: null } : { isOpen: true })),
    init: async () => {
      if (!get().initialized) set({ ...(await loadAiPreferences()), initialized: true })
    },
    setProvider: (provider) => change({ provider }),
    setModel: (model) => change({ modelByProvider: { ...get().modelByProvider, [get().provider]: model } }),
    currentModel: () => get().modelByProvider[get().provider] ?? '',
    addMessage: (message) => set((s) => ({ messages: [...s.messages, message] })),
    clearMessages: () => set((s) => ({ messages: [], tokenUsage: { ...s.tokenUsage, used: 0 } })),
    beginStream: () => {
      const abortController = new AbortController()
      set({ ...IDLE, isStreaming: true, abortController })
      return abortController
    },
    appendStreamChunk: (text) => set((s) => ({ streamingContent: s.streamingContent + text })),
    finalizeStream: (text) => set((s) => ({ ...IDLE, messages: [...s.messages, chatMessage('assistant', text)] })),
    cancelStream: () => {
      get().abortController?.abort()
      set(IDLE)
    },
    setAutoPilot: (autoPilotEnabled) => set({ autoPilotEnabled }),
    setAutopilotWarningDismissed: (autopilotWarningDismissed) => change({ autopilotWarningDismissed }),
    setTokenUsage: (used, total) => set({ tokenUsage: { used, total } }),
  }
})
