/** Hue, saturation and lightness as in "220 30% 7%"; the style sheet wraps it into a colour. */
type Hsl = `${number} ${number}% ${number}%`
/**
 * Only the leading # is checked. Colours that get an opacity suffix in makeEditorTheme need
 * exactly six digits after it.
 */
type Hex = `#${string}`

/**
 * Derived from the function, so a variable added there becomes required in every theme's vars.
 */
export type ThemeVars = ReturnType<typeof themeVars>
export type ThemePalette = { accent: Hex; error: Hex; success: Hex; muted: Hex }

/** A theme in the form that the code editor registers. */
export type EditorThemeDef = {
  base: 'vs' | 'vs-dark'
  inherit: true
  rules: { token: string; foreground: string; fontStyle?: string }[]
  colors: Record<string, string>
}

export type ThemeDefinition = {
  id: string
  label: string
  isDark: boolean
  editorTheme: string
  vars: ThemeVars
  /**
   * Read by position: the scenes take the first as background and the third as foreground, so the
   * order must stay.
   */
  swatches: readonly [background: Hex, accent: Hex, foreground: Hex]
  palette: ThemePalette
  editorThemeDef: EditorThemeDef
}

export function themeVars(
  colors: Record<'bg' | 'panel' | 'border' | 'accent' | 'accentHover', Hsl> &
    Record<'muted' | 'success' | 'warning' | 'error' | 'fg', Hsl>,
) {
  return {
    '--geo-bg': colors.bg,
    '--geo-panel': colors.panel,
    '--geo-border': colors.border,
    '--geo-accent': colors.accent,
    '--geo-accent-hover': colors.accentHover,
    '--geo-muted': colors.muted,
    '--geo-success': colors.success,
    '--geo-warning': colors.warning,
    '--geo-error': colors.error,
    '--geo-fg': colors.fg,
  }
}

/**
 * Whatever is not listed here comes from the built-in base theme through inherit. Types share the
 * colour of functions. The suffixes on the selection and scrollbar colours are hexadecimal
 * opacity: 40 is 64 of 255, about a quarter, and 80 is 128 of 255, about half.
 */
export function makeEditorTheme(
  base: 'dark' | 'light',
  ui: Record<'panel' | 'background' | 'border' | 'accent' | 'muted' | 'foreground', Hex>,
  syntax: Record<'string' | 'comment' | 'keyword' | 'number' | 'function', Hex>,
): EditorThemeDef {
  // Token rules take the colour without its #, so "#ff8800" becomes "ff8800"; the colors map below
  // keeps the sign.
  const rule = (token: string, color: Hex) => ({ token, foreground: color.slice(1) })
  return {
    base: base === 'dark' ? 'vs-dark' : 'vs',
    inherit: true,
    rules: [
      rule('string', syntax.string),
      { ...rule('comment', syntax.comment), fontStyle: 'italic' },
      { ...rule('keyword', syntax.keyword), fontStyle: 'bold' },
      rule('number', syntax.number),
      rule('function', syntax.function),
      rule('type', syntax.function),
    ],
    colors: {
      'editor.background': ui.panel,
      'editor.foreground': ui.foreground,
      'editorLineNumber.foreground': ui.muted,
      'editorLineNumber.activeForeground': ui.foreground,
      'editor.lineHighlightBackground': ui.background,
      'editorCursor.foreground': ui.accent,
      'editor.selectionBackground': `${ui.accent}40`,
      'editorGutter.background': ui.panel,
      'scrollbarSlider.background': `${ui.border}80`,
      'editorIndentGuide.background1': ui.border,
      'editorIndentGuide.activeBackground1': ui.muted,
    },
  }
}
