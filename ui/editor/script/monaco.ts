// Only the editor's core and the editing aids we use: the whole package brings language services many times its size.
import { editor, languages } from 'monaco-editor/editor/editor.api'
import EditorWorker from 'monaco-editor/editor/editor.worker?worker&inline'
import 'monaco-editor/features/bracketMatching/register'
import 'monaco-editor/features/clipboard/register'
import 'monaco-editor/features/codicon/register'
import 'monaco-editor/features/comment/register'
import 'monaco-editor/features/contextmenu/register'
import 'monaco-editor/features/find/register'
import 'monaco-editor/features/linesOperations/register'
import 'monaco-editor/features/multicursor/register'
import 'monaco-editor/features/toggleTabFocusMode/register'
import 'monaco-editor/features/wordOperations/register'
import { useThemeStore } from '@/core/themes/store'
import { THEME_LIST } from '@/core/themes/themes'
import { completeTheme } from './editor-theme'
import './monaco.css'
import { R_CONFIGURATION, R_GRAMMAR } from './r-language'

export type Editor = editor.IStandaloneCodeEditor

const LONG_SCRIPT_LINES = 5000
const FONT = '"JetBrains Mono Variable"'

globalThis.MonacoEnvironment = { getWorker: () => new EditorWorker() }

languages.register({ id: 'r' })
languages.setMonarchTokensProvider('r', R_GRAMMAR)
languages.setLanguageConfiguration('r', R_CONFIGURATION)

for (const theme of THEME_LIST) editor.defineTheme(theme.editorTheme, completeTheme(theme))

// Measured with the fallback font, the cursor would stand beside its character.
void document.fonts.load(`13px ${FONT}`).then(() => editor.remeasureFonts())

const OPTIONS: editor.IStandaloneEditorConstructionOptions = {
  model: null,
  ariaLabel: 'R script',
  automaticLayout: true,
  fontFamily: `${FONT}, "JetBrains Mono", "Fira Code", monospace`,
  lineHeight: 1.54,
  minimap: { enabled: false },
  lineNumbers: 'on',
  renderFinalNewline: 'on',
  lineNumbersMinChars: 4,
  lineDecorationsWidth: 16,
  folding: false,
  tabSize: 2,
  wordSeparators: '`~!@#$%^&*()-=+[{]}\\|;:\'",<>/?',
  scrollBeyondLastLine: false,
  renderLineHighlight: 'all',
  padding: { top: 8 },
  overviewRulerLanes: 0,
  scrollbar: { verticalScrollbarSize: 10, useShadows: false },
  // A closing bracket typed some lines below its opening one must not come out double.
  autoClosingOvertype: 'always',
  // Completion is our own.
  quickSuggestions: false,
  suggestOnTriggerCharacters: false,
  wordBasedSuggestions: 'off',
  parameterHints: { enabled: false },
  tabCompletion: 'off',
}

function themeOptions() {
  const { editorTheme, uiScale } = useThemeStore.getState()
  return { theme: editorTheme, fontSize: Math.round(13 * uiScale) }
}

/** An editor without a document, which follows the window's theme and scale until it is disposed. */
export function createEditor(frame: HTMLElement): Editor {
  const created = editor.create(frame, { ...OPTIONS, ...themeOptions() })
  created.onDidDispose(useThemeStore.subscribe(() => created.updateOptions(themeOptions())))
  return created
}

/**
 * Pairing brackets and wrapping lines each go through the whole text at once, wrapping at every change of width too.
 * A long script does without both, so that it doesn't freeze the window.
 */
export function showModel(target: Editor, model: editor.ITextModel): void {
  const isLong = model.getLineCount() > LONG_SCRIPT_LINES
  // Wrapping is off while the models change, since the one that leaves may be long too.
  target.updateOptions({
    wordWrap: 'off',
    matchBrackets: isLong ? 'never' : 'always',
    // Anything but "always" looks for the bracket's partner first.
    autoClosingBrackets: isLong ? 'always' : 'languageDefined',
  })
  // Second, because a change of the editor's options resets those of a new model.
  model.updateOptions({ bracketColorizationOptions: { enabled: !isLong, independentColorPoolPerBracketType: false } })
  target.setModel(model)
  if (!isLong) target.updateOptions({ wordWrap: 'on' })
}
