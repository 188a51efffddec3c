import { useEffect, useId } from 'react'
import { create } from 'zustand'

type Kind = 'picker' | 'columns'

const useOwners = create<Record<Kind, string | null>>(() => ({ picker: null, columns: null }))

/**
 * Whether this control has its picker or list unfolded. One of each kind is, at most. It stays while the user works in
 * the dialog's body, and folds on a click on the title bar or the footer. With a `lastingId` it is found unfolded again
 * when the control was gone for a while.
 */
export function useUnfolded(kind: Kind, lastingId?: string): [isUnfolded: boolean, toggle: () => void] {
  const ownId = useId()
  const id = lastingId ?? ownId
  const isUnfolded = useOwners((owners) => owners[kind] === id)

  useEffect(() => {
    if (!isUnfolded) return
    const onClick = ({ target }: MouseEvent) => {
      if (target instanceof Element && target.closest('header, footer')) useOwners.setState({ [kind]: null })
    }
    document.addEventListener('click', onClick)
    return () => document.removeEventListener('click', onClick)
  }, [isUnfolded, kind])

  return [isUnfolded, () => useOwners.setState({ [kind]: isUnfolded ? null : id })]
}
