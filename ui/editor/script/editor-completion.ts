import { KeyCode, KeyMod, editor as monaco } from 'monaco-editor/editor/editor.api'
import type { Completer, CompletionHost } from '../completion/completer'
import { rangeOf } from './documents'
import type { Editor } from './monaco'

export function editorHost(current: () => Editor | null): CompletionHost {
  return {
    place() {
      const editor = current()
      const model = editor?.getModel()
      const cursor = editor?.getPosition()
      return editor?.hasTextFocus() && model && cursor
        ? { text: model.getValue(), offset: model.getOffsetAt(cursor) }
        : null
    },

    caretRect() {
      const editor = current()
      const cursor = editor?.getPosition()
      const inEditor = cursor && editor?.getScrolledVisiblePosition(cursor)
      const frame = editor?.getDomNode()?.getBoundingClientRect()
      if (!inEditor || !frame) return null
      // The editor scrolls to a cursor that is out of sight only after the keystroke.
      const top = Math.max(0, Math.min(inEditor.top, frame.height - inEditor.height))
      return { left: frame.left + inEditor.left, top: frame.top + top, height: inEditor.height }
    },

    insert({ from, to, insertText, caret }) {
      const editor = current()
      const model = editor?.getModel()
      if (!editor || !model) return
      editor.pushUndoStop()
      editor.executeEdits('completion', [{ range: rangeOf(model, from, to), text: insertText }])
      editor.pushUndoStop()
      // The model has given the inserted lines its own line ends.
      const beforeCaret = insertText.slice(0, caret).replaceAll('\n', model.getEOL())
      editor.setPosition(model.getPositionAt(from + beforeCaret.length))
      editor.focus()
    },
  }
}

/** Lets the open list see keys before the editor's commands do, and closes it when the user turns away. */
export function wireCompletion(editor: Editor, completer: Completer): void {
  editor.addCommand(KeyMod.CtrlCmd | KeyCode.Space, () => completer.query('manual'))
  editor.onKeyDown((event) => {
    if (event.browserEvent.isComposing || !completer.handleKey(event.browserEvent.key)) return
    event.preventDefault()
    event.stopPropagation()
  })
  editor.onMouseDown(completer.close)
  editor.onDidBlurEditorText(completer.close)
  editor.onDidChangeModel(completer.close)
  editor.onDidChangeCursorPosition(({ reason }) => {
    if (reason === monaco.CursorChangeReason.Explicit) completer.close()
  })
}
