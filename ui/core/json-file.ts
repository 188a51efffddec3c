/** The JSON files of the user-data folder. */
import { createQueue, type Queue } from './queue'

export type JsonObject = Record<string, unknown>

export type JsonFileStore = {
  /** An empty object when the file is missing, unreadable or holds no JSON object. */
  read(): Promise<JsonObject>
  write(data: unknown): Promise<void>
  /** For a caller who must know that the data is safe. */
  writeOrThrow(data: unknown): Promise<void>
  merge(patch: JsonObject): Promise<void>
}

let dataPath: Promise<string> | undefined
const queues = new Map<string, Queue>()

export function getDataPath(): Promise<string> {
  dataPath ??= desktopBridge.app.getDataPath()
  return dataPath
}

export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** All writers of one path share a queue, whichever store they belong to. */
function queueOf(path: string): Queue {
  const queue = queues.get(path) ?? createQueue()
  queues.set(path, queue)
  return queue
}

/** Only `writeOrThrow` fails: any other failed write is logged under `logLabel`. */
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
    const path = await filePath()
    await queueOf(path)(async () => desktopBridge.file.write(path, JSON.stringify(await content())))
  }

  const warn = (error: unknown) => console.warn(`[${logLabel}] Failed to save:`, error)

  return {
    read,
    write: (data) => save(() => data).catch(warn),
    writeOrThrow: (data) => save(() => data),
    merge: (patch) => save(async () => ({ ...(await read()), ...patch })).catch(warn),
  }
}
