/*
 * Restores an unsaved tab whose file has since changed on disk, then starts a save and checks that
 * nothing is written once the user declines.
 */
import { expect, test, vi } from 'vitest'
import { useEditorStore } from '@/core/stores/editor'
import { useQuestion } from '@/core/stores/question'
import { saveTab } from '@/editor/save-tab'
import { applySessionData } from './stored-tabs'

test('a restored tab is titled by its path, and asks before it is saved over text it never saw', async () => {
  const write = vi.fn()
  vi.stubGlobal('desktopBridge', { file: { read: async () => 'the profile', write } })
  // The typed text, the last saved text and the text on disk all differ, so withFileText keeps the
  // content and savedContent and corrects only the title.
  const tab = { id: 'a', fileName: 'analysis.R', filePath: '/home/.Rprofile', content: 'new', savedContent: 'old' }
  await applySessionData({ tabs: [{ ...tab, isDirty: true }] })
  expect(useEditorStore.getState().tabs).toMatchObject([{ fileName: '.Rprofile', content: 'new', isDirty: true }])

  const saving = saveTab()
  await expect.poll(() => useQuestion.getState()?.text).toContain(tab.filePath)
  useQuestion.getState()?.answer(false)
  await saving
  expect(write).not.toHaveBeenCalled()
})
