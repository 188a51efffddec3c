import { basename } from '@/core/paths'

const TVIK_ENDING = /\.tvik$/i

export const isTvikFile = (name: string) => TVIK_ENDING.test(name)
export const basenameTvik = (path: string) => basename(path).replace(TVIK_ENDING, '')

/** The file for a name that was typed with or without its ending. */
export function newDatabasePath(folder: string, name: string): string {
  // The folder's own separator, or the workspace tree would list the file under another text than it was opened by.
  const separator = /^[A-Za-z]:\\|^\\\\/.test(folder) ? '\\' : '/'
  return `${folder.replace(/[/\\]$/, '')}${separator}${name.trim().replace(TVIK_ENDING, '')}.Tvik`
}
