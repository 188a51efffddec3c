/** The JSON files of the user-data folder. */

export type JsonObject = Record<string, unknown>

export type JsonFileStore = {
  /** An empty object when the file is missing, unreadable or holds no JSON object. */
  read(): Promise<JsonObject>
  write(data: unknown): Promise<void>
  merge(patch: JsonObject): Promise<void>
}

let dataPath: Promise<string> | undefined
const queues = new Map<string, Promise<unknown>>()

export function getDataPath(): Promise<string> {
  dataPath ??= desktopBridge.app.getDataPath()
  return dataPath
}

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Runs `task` once every earlier task for the same path has ended, well or badly. */
export function inWriteOrder<T>(path: string, task: () => Promise<T>): Promise<T> {
  const result = (queues.get(path) ?? Promise.resolve()).then(task, task)
  queues.set(path, result)
  return result
}

/** None of the store's operations fails: a failed write is logged under `logLabel`. */
export function createJsonFileStore(fileName: string, logLabel: string): JsonFileStore {
  const filePath = async () => `${await getDataPath()}/${fileName}`

  async function read(): Promise<JsonObject> {
    try {
      const content: unknown = JSON.parse(await desktopBridge.file.read(await filePath()))
      return isJsonObject(content) ? content : {}
    } catch {
      return {}
    }
  }

  async function save(content: () => unknown): Promise<void> {
    try {
      const path = await filePath()
      await inWriteOrder(path, async () => desktopBridge.file.write(path, JSON.stringify(await content())))
    } catch (error) {
      console.warn(`[${logLabel}] Failed to save:`, error)
    }
  }

  return {
    read,
    write: (data) => save(() => data),
    merge: (patch) => save(async () => ({ ...(await read()), ...patch })),
  }
}
