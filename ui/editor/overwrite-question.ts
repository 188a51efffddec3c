import { create } from 'zustand'

/** The open question whether a script may be saved over a file that was changed elsewhere. */
export const useOverwriteQuestion = create<{ path: string; answer(overwrite: boolean): void } | null>(() => null)

export async function confirmOverwrite(path: string): Promise<boolean> {
  useOverwriteQuestion.getState()?.answer(false)
  return new Promise((resolve) => {
    const answer = (overwrite: boolean) => {
      useOverwriteQuestion.setState(null, true)
      resolve(overwrite)
    }
    useOverwriteQuestion.setState({ path, answer }, true)
  })
}
