import { isJsonObject, type JsonObject } from '@/core/json-file'
import type { DatabaseBinding } from '@/core/r/protocol'
import { elements, isText } from '@/core/records'
import { buildPlotHistory, type PlotHistory } from '@/plots/history'
import { buildSessionData, type SessionData } from '../persistence/stored-tabs'
import { buildWorkspaceData, type WorkspaceData } from '../persistence/workspace'

const PROJECT_VERSION = 1

/** The "project.json" of a bundle. */
export type ProjectManifest = {
  version: number
  name: string
  savedAt: string
  ui: { session: SessionData; workspace: WorkspaceData; plots: PlotHistory }
  databases: DatabaseBinding[]
}

export function buildManifest(name: string, databases: DatabaseBinding[]): ProjectManifest {
  return {
    version: PROJECT_VERSION,
    name,
    savedAt: new Date().toISOString(),
    ui: { session: buildSessionData(), workspace: buildWorkspaceData(), plots: buildPlotHistory() },
    databases,
  }
}

/** A bundle as it was found: of any version, so each reader of the manifest checks its own member. */
export type Bundle = { manifest: JsonObject; environmentFile: string | null }

export async function readBundle(path: string): Promise<Bundle> {
  const { projectJson, envRDataPath } = await desktopBridge.project.unpack(path)
  const manifest: unknown = JSON.parse(projectJson)
  if (!isJsonObject(manifest)) throw new Error('project.json does not describe a project')
  return { manifest, environmentFile: envRDataPath }
}

export function writeBundle(path: string, { manifest, environmentFile }: Bundle): Promise<void> {
  return desktopBridge.project.pack(path, JSON.stringify(manifest), environmentFile)
}

const isBinding = (value: unknown): value is DatabaseBinding => isJsonObject(value) && isText(value.filePath)

export const databasesOf = (manifest: JsonObject) => elements(manifest.databases).filter(isBinding)
