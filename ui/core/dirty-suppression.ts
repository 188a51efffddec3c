/** A count, because suppressions may overlap. */
let suppressions = 0

export const isDirtySuppressed = () => suppressions > 0

/** Runs a task that fills the stores on the application's own behalf: that is no change of the project. */
export async function withDirtySuppressed<T>(task: () => T | Promise<T>): Promise<T> {
  suppressions++
  try {
    return await task()
  } finally {
    suppressions--
  }
}
