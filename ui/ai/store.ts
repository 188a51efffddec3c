import { create } from 'zustand'
import { type AiPreferences, DEFAULTS, loadAiPreferences, saveAiPreferences } from './preferences'

type AiState = AiPreferences & {
  isOpen: boolean
  initialized: boolean
  toggleOpen: () => void
  /** Loads the preferences, once per run. */
  init: () => Promise<void>
  setProvider: (provider: string) => void
  /** Sets the model of the current provider. */
  setModel: (model: string) => void
  currentModel: () => string
}

export const useAiStore = create<AiState>((set, get) => {
  const change = (changed: Partial<AiPreferences>) => {
    set(changed)
    void saveAiPreferences(changed)
  }
  return {
    ...DEFAULTS,
    isOpen: false,
    initialized: false,
    toggleOpen: () => set((s) => ({ isOpen: !s.isOpen })),
    init: async () => {
      if (!get().initialized) set({ ...(await loadAiPreferences()), initialized: true })
    },
    setProvider: (provider) => change({ provider }),
    setModel: (model) => change({ modelByProvider: { ...get().modelByProvider, [get().provider]: model } }),
    currentModel: () => get().modelByProvider[get().provider] ?? '',
  }
})
