import { editor as monaco, Range } from 'monaco-editor/editor/editor.api'
import type { Completer } from '../completion/completer'
import { type EditorTab, useEditorStore } from '../store'
import { type Editor, showModel } from './monaco'
import { minimalEdit } from './text-edit'

type TabDocument = {
  tabId: string
  model: monaco.ITextModel
  /** The text last taken from or given to the store. The model's own may differ from it in its line ends. */
  exchanged: string
  view: monaco.ICodeEditorViewState | null
}

export const rangeOf = (model: monaco.ITextModel, from: number, to: number) =>
  Range.fromPositions(model.getPositionAt(from), model.getPositionAt(to))

/** Edits only what differs, as one undo step, so that cursor and history survive. */
function replaceText(model: monaco.ITextModel, content: string) {
  const wanted = content.replace(/^\ufeff/, '').replace(/\r\n?|\n/g, model.getEOL())
  const { from, to, text } = minimalEdit(model.getValue(), wanted)
  model.pushStackElement()
  model.pushEditOperations(null, [{ range: rangeOf(model, from, to), text }], () => null)
  model.pushStackElement()
}

/**
 * Shows the store's active tab in the editor, with a text model per tab, and keeps models and store in step until
 * the editor is disposed. The user's edits ask for completion; text from elsewhere ends it.
 */
export function showTabs(editor: Editor, completer: Completer): void {
  const documents = new Map<string, TabDocument>()
  let shown: TabDocument | null = null
  let suppressed = false

  function takeOver(document: TabDocument, content: string) {
    if (document === shown) completer.close()
    suppressed = true
    document.exchanged = content
    replaceText(document.model, content)
    suppressed = false
  }

  function show({ id, content }: EditorTab) {
    if (shown) shown.view = editor.saveViewState()
    shown = documents.get(id) ?? { tabId: id, model: monaco.createModel(content, 'r'), exchanged: content, view: null }
    documents.set(id, shown)
    showModel(editor, shown.model)
    editor.restoreViewState(shown.view)
  }

  function followStore() {
    const { tabs, getActiveTab, externalContentUpdate } = useEditorStore.getState()
    const active = getActiveTab()
    if (active && active.id !== shown?.tabId) show(active)
    for (const document of documents.values()) {
      const tab = tabs.find(({ id }) => id === document.tabId)
      if (!tab) {
        documents.delete(document.tabId)
        document.model.dispose()
      } else if (tab.content !== document.exchanged) takeOver(document, tab.content)
    }
    if (externalContentUpdate) useEditorStore.setState({ externalContentUpdate: null })
  }

  editor.onDidChangeModelContent(() => {
    if (suppressed || !shown) return
    shown.exchanged = shown.model.getValue(undefined, true)
    useEditorStore.getState().updateTabContent(shown.tabId, shown.exchanged)
    completer.query()
  })

  followStore()
  // Not in a render effect: a key pressed before the next render would go into the former tab.
  const unsubscribe = useEditorStore.subscribe(followStore)
  editor.onDidDispose(() => {
    unsubscribe()
    for (const { model } of documents.values()) model.dispose()
  })
}
