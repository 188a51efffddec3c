import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findTab, useEditorStore } from '@/core/stores/editor'
import { useSessionStore } from '@/core/stores/session'
import { openScriptFile, saveTab, saveTabAs } from './save-tab'

const store = () => useEditorStore.getState()
const lastEntry = () => useSessionStore.getState().consoleHistory.at(-1)
const saveFile = vi.fn<() => Promise<string | null>>()
const write = vi.fn<(path: string, text: string) => Promise<void>>()

beforeEach(() => {
  vi.stubGlobal('desktopBridge', { dialog: { saveFile }, file: { write } })
})
afterEach(() => vi.resetAllMocks())

test('the tab that was asked for is written, and what is typed during the write stays unsaved', async () => {
  const id = store().addTab(null, 'a')
  saveFile.mockImplementation(async () => {
    store().updateTabContent(id, 'ab')
    store().addTab(null, 'another tab')
    return '/scripts/s.R'
  })
  write.mockImplementation(async () => store().updateTabContent(id, 'abc'))
  await saveTab()
  expect(write).toHaveBeenCalledExactlyOnceWith('/scripts/s.R', 'ab')
  expect(findTab(id)).toMatchObject({ fileName: 's.R', content: 'abc', savedContent: 'ab', isDirty: true })
})

test('a cancelled dialog and a failed write leave the tab as it was, and the failure is told', async () => {
  const before = findTab(store().addTab(null, 'text'))
  saveFile.mockResolvedValueOnce(null).mockResolvedValueOnce('/read-only/s.R')
  write.mockRejectedValue(new Error('EACCES'))
  await saveTab()
  await saveTab()
  expect(write).toHaveBeenCalledOnce()
  expect(store().getActiveTab()).toBe(before)
  expect(lastEntry()).toMatchObject({ type: 'error', text: `Could not save ${before?.fileName}: EACCES` })
})

test("a file that can't be read is told and opens no tab", async () => {
  const read = () => Promise.reject(new Error('EACCES'))
  vi.stubGlobal('desktopBridge', { dialog: { openFile: async () => '/secret.R' }, file: { read } })
  expect(await openScriptFile()).toBeNull()
  expect(lastEntry()).toMatchObject({ type: 'error', text: 'Could not open the file: EACCES' })
})

test('a data viewer has nothing to save', async () => {
  store().addObjectTab('df', '.GlobalEnv', 'data.frame', 'df', 'data-viewer')
  await saveTab()
  await saveTabAs()
  expect(saveFile).not.toHaveBeenCalled()
})
