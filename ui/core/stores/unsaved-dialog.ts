/*
 * Lets code await the user's choice about unsaved work: asking stores the promise's resolver
 * beside the dialog's state, and a choice closes the dialog and settles the promise.
 */
import { create } from 'zustand'

export type UnsavedChoice = 'save' | 'discard' | 'cancel'
export type UnsavedSubject = 'project' | 'tab'

type UnsavedDialog = {
  open: boolean
  subject: UnsavedSubject
  name: string
  resolve: ((choice: UnsavedChoice) => void) | null
}

export const useUnsavedDialog = create<UnsavedDialog>(() => ({
  open: false,
  subject: 'project',
  name: '',
  resolve: null,
}))

export function choose(choice: UnsavedChoice): void {
  const { resolve } = useUnsavedDialog.getState()
  // Clearing the resolver means a second choice has nothing left to answer.
  useUnsavedDialog.setState({ open: false, resolve: null })
  resolve?.(choice)
}

/** A question that is still open counts as cancelled. */
export function askAboutUnsaved(subject: UnsavedSubject, name: string): Promise<UnsavedChoice> {
  choose('cancel')
  return new Promise((resolve) => useUnsavedDialog.setState({ open: true, subject, name, resolve }))
}
