/*
 * Reads the file system for the dialogs: it lists folders, finds the places to start from, creates
 * folders and judges a confirmed name. Nothing is kept between calls. Failures the user can act on
 * are thrown with a readable message, and others pass through as they are. A name to save under is
 * looked up twice, as typed and again with its extension.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { errorCode } from '../../error-message'
import type { DialogOptions } from '../platform'
import { withExtension } from './filters'
import type { Decision, Entered, Entry, Listing, Place } from './protocol'

/**
 * Ignores case and compares digits as numbers, so "plot2" comes before "Plot10".
 */
const byName = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })

/**
 * Follows links. Any failure gives null, so a missing path and an unreadable one look alike to the
 * callers.
 */
const statusOf = (path: string) => stat(path).catch(() => null)

function trailTo(path: string): Place[] {
  // At the root, dirname returns its own argument, which ends the recursion: "/a/b" gives "/", "a"
  // and "b".
  const parent = dirname(path)
  return parent === path ? [{ name: path, path }] : [...trailTo(parent), { name: basename(path), path }]
}

/**
 * Gives a list of one or none, so that flattening drops broken links and files that vanished after
 * the folder was read.
 */
async function entryOf(folder: string, name: string): Promise<Entry[]> {
  const path = join(folder, name)
  const status = await statusOf(path)
  return status ? [{ name, path, isFolder: status.isDirectory(), size: status.size, modifiedMs: status.mtimeMs }] : []
}

/** Folders first. Links stand for what they lead to. */
export async function listFolder(path: string): Promise<Listing> {
  const names = await readdir(path).catch((error) => {
    throw errorCode(error) === 'EACCES' ? new Error(`You are not allowed to open ${path}.`) : error
  })
  const entries = (await Promise.all(names.map((name) => entryOf(path, name)))).flat()
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName.compare(a.name, b.name))
  return { path, trail: trailTo(path), entries }
}

export async function findPlaces(): Promise<Place[]> {
  const home = homedir()
  // On Linux these folders bear names in the user's language.
  const localNames = await readFile(join(home, '.config', 'user-dirs.dirs'), 'utf8').catch(() => '')
  const usual = Object.entries({ Desktop: 'DESKTOP', Documents: 'DOCUMENTS', Downloads: 'DOWNLOAD' }).map(
    ([name, key]) => {
      // A line such as XDG_DOWNLOAD_DIR="$HOME/Telechargements" yields "Telechargements". Without
      // a matching line the English name is used.
      const localName = new RegExp(`^XDG_${key}_DIR="\\$HOME/(.+)"`, 'm').exec(localNames)?.[1]
      return { name, path: join(home, localName ?? name) }
    },
  )
  const roots =
    process.platform === 'win32'
      ? [...'CDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => ({ name: `${letter}:`, path: `${letter}:\\` }))
      : [{ name: 'Computer', path: '/' }]
  // Drops drive letters not in use and usual folders that do not exist.
  return [{ name: 'Home', path: home }, ...usual, ...roots].filter(({ path }) => existsSync(path))
}

export async function createFolder(parent: string, name: string): Promise<string> {
  if (!name.trim() || /[\\/]/.test(name)) throw new Error('A folder needs a name without slashes.')
  const path = join(parent, name.trim())
  // Not recursive, so a folder that is already there fails with EEXIST instead of passing for a
  // new one.
  await mkdir(path).catch((error) => {
    throw errorCode(error) === 'EEXIST' ? new Error(`"${name}" exists already.`) : error
  })
  return path
}

const decided = (action: Decision['action'], path: string): Decision => ({ action, path, name: basename(path) })

async function decideSave(path: string): Promise<Decision> {
  const status = await statusOf(path)
  if (status?.isDirectory()) throw new Error(`"${basename(path)}" is a folder.`)
  if (status) return decided('ask-to-replace', path)
  if (!(await statusOf(dirname(path)))?.isDirectory()) throw new Error(`There is no folder ${dirname(path)}.`)
  return decided('choose', path)
}

/** What confirming a name leads to. Fails, in words for the user, when it leads nowhere. */
export async function decide({ kind, filters = [] }: DialogOptions, entered: Entered): Promise<Decision> {
  // "~" means home only when alone or before a slash; "~a" is an ordinary name. An absolute name
  // overrides the folder, and an empty one means the folder itself.
  const path = resolve(entered.folder, entered.name.replace(/^~(?=$|[\\/])/, homedir))
  const status = await statusOf(path)
  if (status?.isDirectory()) return decided(kind === 'open-folder' ? 'choose' : 'enter', path)
  // resolve has removed a trailing slash from the path, so the name as entered has to be tested.
  if (kind === 'open-folder' || /[\\/]$/.test(entered.name)) throw new Error(`There is no folder ${path}.`)
  // The added extension can lead to another file: "old" is free, but "old.R" may exist. Hence
  // decideSave looks again.
  if (kind === 'save') return decideSave(withExtension(path, filters, entered.filterIndex))
  if (!status) throw new Error(`There is no file ${path}.`)
  return decided('choose', path)
}
