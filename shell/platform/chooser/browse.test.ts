/*
 * Checks what confirming a name leads to in each kind of dialog, against real files in a scratch
 * folder. The first table pairs a dialog and a name with the expected action and path, the second
 * with a part of the expected error.
 */
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../../tests/support/scratch'
import type { DialogOptions } from '../platform'
import { decide } from './browse'

const scripts = { name: 'R Scripts', extensions: ['R'] }
const all = { name: 'All Files', extensions: ['*'] }
const DIALOGS = {
  open: { kind: 'open-file', title: '', filters: [scripts, all] },
  folder: { kind: 'open-folder', title: '' },
  save: { kind: 'save', title: '', filters: [scripts, all] },
  'save as any file': { kind: 'save', title: '', filters: [all] },
  'save as script only': { kind: 'save', title: '', filters: [scripts] },
} satisfies Record<string, DialogOptions>

function decideIn(dialog: keyof typeof DIALOGS, name: string) {
  const folder = scratchFolder({ 'old.R': '', 'data/a.csv': '', 'folder.R/a': '' })
  return { folder, decision: decide(DIALOGS[dialog], { folder, name, filterIndex: 0 }) }
}

// "v1.2" gains ".R" because an extension must begin with a letter. "notes.txt" keeps its own only
// where the dialog also offers all files.
test.each([
  ['open', 'data/a.csv', 'choose', 'data/a.csv'],
  ['open', 'data', 'enter', 'data'],
  ['open', '~', 'enter', homedir()],
  ['folder', '', 'choose', '.'],
  ['save', 'new', 'choose', 'new.R'],
  ['save', 'new.r', 'choose', 'new.r'],
  ['save', 'v1.2', 'choose', 'v1.2.R'],
  ['save', 'notes.txt', 'choose', 'notes.txt'],
  ['save', 'old', 'ask-to-replace', 'old.R'],
  ['save as any file', 'new', 'choose', 'new'],
  ['save as script only', 'notes.txt', 'choose', 'notes.txt.R'],
] as const)('%s, "%s": %s %s', async (dialog, name, action, path) => {
  const { folder, decision } = decideIn(dialog, name)
  // An absolute path, such as the home folder, passes through resolve unchanged; the others are
  // taken from the scratch folder.
  expect(await decision).toMatchObject({ action, path: resolve(folder, path) })
})

// Saving as "folder" fails only after the extension is added, since "folder.R" is a folder.
test.each([
  ['open', 'new.R', 'There is no file'],
  ['folder', 'old.R', 'There is no folder'],
  ['save', 'nowhere/new', 'There is no folder'],
  ['save', 'nowhere/', 'There is no folder'],
  ['save', 'folder', 'is a folder'],
] as const)('%s, "%s": %s', async (dialog, name, message) => {
  await expect(decideIn(dialog, name).decision).rejects.toThrow(message)
})
