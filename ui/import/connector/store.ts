import { create } from 'zustand'

export type Mode = 'browse' | 'webapis' | 'manual'

/** What outlasts a closing of the dialog. */
export const useConnectorStore = create<{ mode: Mode }>(() => ({ mode: 'browse' }))
