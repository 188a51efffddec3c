import { ChevronRight, Play } from 'lucide-react'
import { KeyCode, KeyMod } from 'monaco-editor/editor/editor.api'
import { useEffect, useRef } from 'react'
import { Button } from '@/core/components/Button'
import { useEditorStore } from '@/core/stores/editor'
import { SceneArt } from '@/core/themes/SceneArt'
import { useThemeStore } from '@/core/themes/store'
import { CompletionPopup } from '../completion/CompletionPopup'
import { useCompletion } from '../completion/use-completion'
import { handleSave, requestCloseTab } from '../save-tab'
import { showTabs } from './documents'
import { editorHost, wireCompletion } from './editor-completion'
import { createEditor, type Editor } from './monaco'
import { runAll, runCurrentLine, runSelection } from './run-commands'

const BUSY_ELSEWHERE = 'input, textarea, select, [role=dialog], [role=menu]'

function bindKeys(editor: Editor) {
  editor.addCommand(KeyMod.CtrlCmd | KeyCode.Enter, () => runCurrentLine(editor), 'editorTextFocus')
  editor.addCommand(KeyMod.Shift | KeyCode.Enter, () => runSelection(editor), 'editorTextFocus')
  editor.addCommand(KeyMod.CtrlCmd | KeyCode.KeyS, () => handleSave())
  editor.addCommand(KeyMod.CtrlCmd | KeyCode.KeyN, () => useEditorStore.getState().addTab())
  editor.addCommand(KeyMod.CtrlCmd | KeyCode.KeyW, () => requestCloseTab())
}

/** The active tab's text in the code editor, under the strip with the run buttons. */
export function ScriptEditor() {
  const frame = useRef<HTMLDivElement>(null)
  const editor = useRef<Editor | null>(null)
  const completer = useCompletion(() => editorHost(() => editor.current))
  const themeId = useThemeStore((theme) => theme.current)
  const activeTabId = useEditorStore((store) => store.activeTabId)

  useEffect(() => {
    if (!frame.current) return
    const created = createEditor(frame.current)
    editor.current = created
    bindKeys(created)
    wireCompletion(created, completer)
    showTabs(created, (isTyped) => (isTyped ? completer.query() : completer.close()))
    return () => created.dispose()
  }, [completer])

  // A script that comes to the front is ready for typing, unless the user is busy elsewhere.
  useEffect(() => {
    if (activeTabId && !document.activeElement?.closest(BUSY_ELSEWHERE)) editor.current?.focus()
  }, [activeTabId])

  function run(command: (editor: Editor) => Promise<void>) {
    if (!editor.current) return
    editor.current.focus()
    void command(editor.current)
  }

  return (
    <>
      <div className="flex h-8 flex-none items-center gap-0.5 border-b pr-1.5 pl-3">
        <p className="min-w-0 flex-1 truncate text-2xs text-muted leading-6">
          <Key>Ctrl+Enter</Key> run line &nbsp; <Key>Shift+Enter</Key> run selection
        </p>
        <Button variant="ghost" size="xs" onClick={() => run(runCurrentLine)}>
          <ChevronRight /> Line
        </Button>
        <Button variant="ghost" size="xs" onClick={() => run(runAll)}>
          <Play /> Run All
        </Button>
      </div>
      <div className="relative min-h-0 flex-1">
        <SceneArt themeId={themeId} className="absolute size-full opacity-15 grayscale" />
        <div ref={frame} className="script-frame absolute inset-0" />
      </div>
      <CompletionPopup completer={completer} />
    </>
  )
}

function Key({ children }: { children: string }) {
  return <kbd className="mr-0.5 rounded border bg-canvas px-1 py-px font-sans">{children}</kbd>
}
