import { create } from 'zustand'

type HelpStore = { isOpen: boolean; toggleOpen(): void; setOpen(isOpen: boolean): void }

export const useHelpStore = create<HelpStore>((set) => ({
  isOpen: false,
  toggleOpen: () => set((state) => ({ isOpen: !state.isOpen })),
  setOpen: (isOpen) => set({ isOpen }),
}))
