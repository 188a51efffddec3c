import type { EditorThemeDef, ThemeDefinition } from '@/core/themes/definition'

/** A theme's editor colours, with those for brackets, the search box and the menu: the base theme's would clash. */
export function completeTheme({ editorThemeDef, swatches, palette }: ThemeDefinition): EditorThemeDef {
  const { colors, rules } = editorThemeDef
  const [background, accent, foreground] = swatches
  const panel = colors['editor.background'] ?? background
  const line = `${palette.muted}50`
  const syntax = (kind: string) => rules.find(({ token }) => token === kind)?.foreground ?? foreground.slice(1)
  const brackets = [foreground, `#${syntax('keyword')}`, `#${syntax('number')}`]
  return {
    ...editorThemeDef,
    colors: {
      ...Object.fromEntries(
        [...brackets, ...brackets].map((color, i) => [`editorBracketHighlight.foreground${i + 1}`, color]),
      ),
      'editorBracketHighlight.unexpectedBracket.foreground': palette.error,
      'editorBracketMatch.background': `${accent}30`,
      'editorBracketMatch.border': `${accent}00`,
      'editor.findMatchBackground': `${accent}60`,
      'editor.findMatchHighlightBackground': `${accent}30`,
      'editor.rangeHighlightBackground': `${accent}15`,
      'editorWidget.background': panel,
      'editorWidget.foreground': foreground,
      'editorWidget.border': line,
      'input.background': background,
      'input.foreground': foreground,
      'input.border': line,
      focusBorder: accent,
      'menu.background': panel,
      'menu.foreground': foreground,
      'menu.border': line,
      'menu.separatorBackground': line,
      'menu.selectionBackground': `${accent}30`,
      'menu.selectionForeground': foreground,
      ...colors,
    },
  }
}
