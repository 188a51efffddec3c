/*
 * Lists one folder for display, or searches a folder tree for `.tvik` files. Both go through
 * `shownEntries`, which leaves out hidden and skipped names and treats an unreadable folder as
 * empty, so one such subfolder doesn't end a scan.
 */
import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { DirectoryEntry } from './bridge/contract'

/**
 * Counted from 0 at the start folder, so six levels of folders are read in all.
 */
const MAX_SCAN_DEPTH = 5
const SKIPPED_NAMES = ['node_modules', 'dist', 'build', 'out']

/**
 * With this sensitivity 'a', 'A' and 'ä' compare as equal.
 */
const byName = new Intl.Collator(undefined, { sensitivity: 'base' })

async function shownEntries(folder: string): Promise<Dirent[]> {
  const entries = folder ? await readdir(folder, { withFileTypes: true }).catch(() => []) : []
  return entries.filter(({ name }) => !name.startsWith('.') && !SKIPPED_NAMES.includes(name))
}

async function scan(folder: string, depth: number): Promise<string[]> {
  if (depth > MAX_SCAN_DEPTH) return []
  const found: string[] = []
  for (const entry of await shownEntries(folder)) {
    const path = join(folder, entry.name)
    // The `Dirent` of a link is neither directory nor file, so both branches pass it over.
    if (entry.isDirectory()) found.push(...(await scan(path, depth + 1)))
    else if (entry.isFile() && entry.name.toLowerCase().endsWith('.tvik')) found.push(path)
  }
  return found
}

/** The project databases in and below a folder. Links are not followed. */
export const scanTvik = (folder: string) => scan(folder, 0)

export async function listDirectory(folder: string): Promise<DirectoryEntry[]> {
  return (await shownEntries(folder))
    .map((entry) => ({ name: entry.name, path: join(folder, entry.name), isDirectory: entry.isDirectory() }))
    .sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || byName.compare(a.name, b.name))
}
