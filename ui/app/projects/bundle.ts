/*
 * Builds, reads and writes project bundles, each a JSON manifest with an optional file of the R
 * environment. Saving gathers the manifest from the live stores and passes it to writeBundle,
 * which may drop old plots to make it fit. Reading checks only that the manifest is an object, so
 * its members stay unknown until a reader such as databasesOf filters them.
 */
import { isJsonObject, type JsonObject } from '@/core/json-file'
import type { DatabaseBinding } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { elements, isText, member } from '@/core/records'
import { buildPlotHistory, type PlotHistory, writeWhatFits } from '@/plots/history'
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

/**
 * Takes the state of the stores at the moment of the call. The databases are passed in because
 * collecting them means waiting for R.
 */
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

/**
 * Throws when the JSON can't be parsed or is not an object. The environment file is only named,
 * not read, so replaceSession can hand it back to writeBundle unchanged.
 */
export async function readBundle(path: string): Promise<Bundle> {
  const { projectJson, envRDataPath } = await desktopBridge.project.unpack(path)
  const manifest: unknown = JSON.parse(projectJson)
  if (!isJsonObject(manifest)) throw new Error('project.json does not describe a project')
  return { manifest, environmentFile: envRDataPath }
}

export async function writeBundle(path: string, { manifest, environmentFile }: Bundle): Promise<void> {
  const { ui } = manifest
  // The text is built anew for each list of plots that writeWhatFits tries, on a copy, so the
  // caller's manifest keeps them all.
  const omitted = await writeWhatFits(member(ui, 'plots'), (plots) => {
    const json = JSON.stringify({ ...manifest, ui: isJsonObject(ui) ? { ...ui, plots } : ui })
    return desktopBridge.project.pack(path, json, environmentFile)
  })
  if (omitted === 0) return
  const remainder = 'They stay in the Plots pane until you leave the project.'
  consoleError(`The project has no room for more plots, so the oldest were left out: ${omitted}. ${remainder}`)
}

const isBinding = (value: unknown): value is DatabaseBinding => isJsonObject(value) && isText(value.filePath)

/**
 * Entries without a text filePath are dropped; the other fields of a binding are not checked here.
 */
export const databasesOf = (manifest: JsonObject) => elements(manifest.databases).filter(isBinding)
