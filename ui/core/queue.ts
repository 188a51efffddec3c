/** Runs a task once every earlier task of the same queue has ended, well or badly. */
export type Queue = <T>(task: () => T | Promise<T>) => Promise<T>

export function createQueue(): Queue {
  let last: Promise<unknown> = Promise.resolve()
  return (task) => {
    const result = last.then(task, task)
    last = result
    return result
  }
}
