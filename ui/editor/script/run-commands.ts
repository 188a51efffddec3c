import { editor as monaco, Range } from 'monaco-editor/editor/editor.api'
import { runCode } from '@/core/r/run'
import type { Editor } from './monaco'
import { findChunkEnd, firstFilledLine } from './statement'

async function executeCode(model: monaco.ITextModel, range: Range) {
  // R's parser stumbles over carriage returns.
  const code = model.getValueInRange(range, monaco.EndOfLinePreference.LF).trim()
  if (code) await runCode(code)
}

const wholeLines = (model: monaco.ITextModel, first: number, last: number) =>
  new Range(first, 1, last, model.getLineMaxColumn(last))

function moveTo(editor: Editor, lineNumber: number) {
  editor.setPosition({ lineNumber, column: 1 })
  editor.revealLine(lineNumber)
}

/** Runs what is selected, else the statement that starts on the cursor's line, and then steps past that. */
export async function runCurrentLine(editor: Editor): Promise<void> {
  if (editor.getSelection()?.isEmpty() === false) return runSelection(editor)
  const model = editor.getModel()
  const cursor = editor.getPosition()
  if (!model || !cursor) return
  const start = cursor.lineNumber
  if (model.getLineContent(start).trim() === '') return moveTo(editor, firstFilledLine(model, start))

  const end = findChunkEnd(model, start)
  // At once, or a quick second press would run the statement again. The last one has no line after it, and its own last
  // line may be a body that must not run without its condition.
  moveTo(editor, end < model.getLineCount() ? end + 1 : start)
  await executeCode(model, wholeLines(model, start, end))
}

export async function runSelection(editor: Editor): Promise<void> {
  const model = editor.getModel()
  const selection = editor.getSelection()
  if (!model || !selection) return
  const line = selection.startLineNumber
  await executeCode(model, selection.isEmpty() ? wholeLines(model, line, line) : selection)
}

export async function runAll(editor: Editor): Promise<void> {
  const model = editor.getModel()
  if (model) await executeCode(model, model.getFullModelRange())
}
