import { qualifiedPath } from '@/core/r/code'
import { consoleError } from '@/core/r/run'

/** The object that a view shows. `accessPath` reaches it inside its environment; `cls` is its first class. */
export type ViewedObject = { name: string; envName: string; accessPath: string; cls: string }

/** The object as generated code names it: that code runs in the global environment, maybe beside a namesake. */
export const pathOf = ({ accessPath, envName }: Pick<ViewedObject, 'accessPath' | 'envName'>) =>
  qualifiedPath(accessPath, envName)

/** The outcome of a change that is not even tried. */
export async function refuse(message: string): Promise<false> {
  consoleError(message)
  return false
}
