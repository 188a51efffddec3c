import { editor as monaco, Range } from 'monaco-editor/editor/editor.api'
import { type EditorTab, useEditorStore } from '@/core/stores/editor'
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

/** One edit at the one cursor, unlike an undo, an indented block or a moved line. */
function isTyping(editor: Editor, { changes, isUndoing, isRedoing }: monaco.IModelContentChangedEvent): boolean {
  const [change] = changes
  const selection = editor.getSelection()
  if (!change || changes.length > 1 || isUndoing || isRedoing || !selection?.isEmpty()) return false
  const cursor = editor.getModel()?.getOffsetAt(selection.getPosition()) ?? -1
  return cursor >= change.rangeOffset && cursor <= change.rangeOffset + change.text.length
}

/**
 * Shows the store's active tab in the editor, with a text model per tab, and keeps models and store in step until
 * the editor is disposed. `onChange` hears of every change of the shown text, and whether the user typed it.
 */
export function showTabs(editor: Editor, onChange: (isTyped: boolean) => void): void {
  const documents = new Map<string, TabDocument>()
  let shown: TabDocument | null = null
  let suppressed = false

  function takeOver(document: TabDocument, content: string) {
    if (document === shown) onChange(false)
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

  editor.onDidChangeModelContent((event) => {
    if (suppressed || !shown) return
    shown.exchanged = shown.model.getValue(undefined, true)
    useEditorStore.getState().updateTabContent(shown.tabId, shown.exchanged)
    onChange(isTyping(editor, event))
  })

  followStore()
  // Not in a render effect: a key pressed before the next render would go into the former tab.
  const unsubscribe = useEditorStore.subscribe(followStore)
  editor.onDidDispose(() => {
    unsubscribe()
    for (const { model } of documents.values()) model.dispose()
  })
}
