/*
 * Checks the editor's tab list through its public actions: which tab becomes active, when a tab is
 * reused, and when it counts as edited. All tests share one store, so each starts from a session
 * with a single empty tab. Titles stand in for the random ids in most expectations, which makes
 * the untitled counter part of what is checked.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { findTab, makeUntitledTab, useEditorStore } from './editor'

const store = () => useEditorStore.getState()
const titles = () => store().tabs.map((tab) => tab.fileName)
const activeTitle = () => store().getActiveTab()?.fileName
const openViewer = (name: string) => store().addObjectTab(name, '.GlobalEnv', 'data.frame', name, 'data-viewer')
const openFunction = (name: string) => store().addObjectTab(name, '.GlobalEnv', 'function', name, 'function-editor')

beforeEach(() => {
  const tab = makeUntitledTab(1)
  // Loading also sets the counter back to 1, so the next new tab is Untitled-2 in every test.
  store().loadFromSession({ tabs: [tab], activeTabId: tab.id, untitledCounter: 1 })
})

test('closing moves to the right neighbour, else the last tab, and never leaves the list empty', () => {
  const first = store().activeTabId
  const [second, third, fourth] = [store().addTab(), store().addTab(), store().addTab()]
  store().setActiveTab(second)
  store().closeTab(second)
  expect(activeTitle()).toBe('Untitled-3')
  store().setActiveTab(fourth)
  store().closeTab(fourth)
  // The closed tab was the last, so there is no right neighbour and the new last tab takes over.
  expect(activeTitle()).toBe('Untitled-3')
  store().closeTab(first)
  expect(activeTitle()).toBe('Untitled-3')
  // Closing the only tab left creates another. The counter stood at 4 and isn't reused, hence
  // Untitled-5.
  store().closeTab(third)
  expect([titles(), activeTitle()]).toEqual([['Untitled-5'], 'Untitled-5'])
})

test('a file or an object that is open already is activated and keeps what it has', () => {
  const script = store().addTab('/scripts/a.R', 'old')
  const viewer = openViewer('df')
  expect(store().addTab('/scripts/a.R', 'new')).toBe(script)
  expect(store().getActiveTab()).toMatchObject({ content: 'old', isDirty: false })
  // The class isn't part of the lookup, so "sf" finds the existing viewer, whose title keeps
  // data.frame. The type is part of it, so the function of the same name below gets its own tab.
  expect(store().addObjectTab('df', '.GlobalEnv', 'sf', 'df', 'data-viewer')).toBe(viewer)
  openFunction('df')
  expect(titles()).toEqual(['Untitled-1', 'a.R', 'df [data.frame]', 'df()'])
})

test.each([
  ['C:\\work\\a.R', 'a.R'],
  ['/scripts/b.R', 'b.R'],
  ['/scripts/', 'Unknown'],
])('a tab saved as %s is titled %s', (path, title) => {
  store().markTabSaved(store().activeTabId, path, '')
  expect(activeTitle()).toBe(title)
})

test('text typed during a save stays, and stays dirty until it equals what was written', () => {
  const id = store().addTab(null, 'written and more')
  // Saving changes savedContent but not content, and isDirty is worked out anew from the two after
  // each patch.
  store().markTabSaved(id, '/a.R', 'written')
  expect(findTab(id)).toMatchObject({ filePath: '/a.R', content: 'written and more', isDirty: true })
  store().updateTabContent(id, 'written')
  expect(findTab(id)?.isDirty).toBe(false)
})

test('pruning drops the tabs of vanished objects but never an edited function', () => {
  openViewer('kept')
  // A reset sets both texts and leaves the tab clean, so it goes with its object. The update below
  // changes the content alone, and the dirty tab stays.
  store().resetTabContent(openFunction('untouched'), 'function() 1')
  store().updateTabContent(openFunction('edited'), 'function() 2')
  openViewer('gone')
  store().pruneObjectTabs(new Set(['kept']))
  expect([titles(), activeTitle()]).toEqual([['Untitled-1', 'kept [data.frame]', 'edited()'], 'Untitled-1'])
})

test('pruning every tab leaves a new untitled one', () => {
  const untitled = store().activeTabId
  openViewer('gone')
  store().closeTab(untitled)
  store().pruneObjectTabs(new Set())
  expect(titles()).toEqual(['Untitled-2'])
})

test('an action notifies once, and not at all when it changes nothing', () => {
  const id = store().activeTabId
  openViewer('df')
  const watcher = vi.fn()
  const unsubscribe = useEditorStore.subscribe(watcher)
  // The tab is empty already, so the patch gives back the same list and nothing is set.
  store().updateTabContent(id, '')
  store().updateTabContent('unknown', 'text')
  store().closeTab('unknown')
  store().pruneObjectTabs(new Set(['df']))
  // The open tabs are skipped by their ids or as code tabs, and the new one because code tabs are
  // not restored this way.
  store().appendRestoredObjectTabs([...store().tabs, makeUntitledTab(9)])
  expect(watcher).not.toHaveBeenCalled()
  // The new text and the note for the editor are set together, so this counts as one notification.
  store().applyExternalContent(id, 'x')
  store().addTab()
  expect(watcher).toHaveBeenCalledTimes(2)
  unsubscribe()
})
