import { create } from 'zustand'

type Question = { title: string; text: string; confirmLabel: string }

/** A question that code asks rather than a component, where a yes may lose something. */
export const useQuestion = create<(Question & { answer(isConfirmed: boolean): void }) | null>(() => null)

/** A question that is still open counts as cancelled. */
export async function isConfirmed(question: Question): Promise<boolean> {
  useQuestion.getState()?.answer(false)
  return new Promise((resolve) => {
    const answer = (isConfirmed: boolean) => {
      useQuestion.setState(null, true)
      resolve(isConfirmed)
    }
    useQuestion.setState({ ...question, answer }, true)
  })
}
