/** The themes on offer, each with the colours of its thumbnail. */

/** `id` is the R function. `border` and `grid` may be "none". */
export type ThemeEntry = { id: string; label: string; bg: string; panel: string; border: string; grid: string }
/**
 * The name doubles as the R namespace in front of each theme function, so it must be the package's
 * exact name and not a display title.
 */
export type ThemePackage = { name: string; themes: readonly ThemeEntry[] }

/**
 * All six places are strings, so the compiler can't notice two swapped colours. The order has to
 * match the destructuring in themePackage.
 */
type Row = [fn: string, label: string, bg: string, panel: string, border: string, grid: string]

/**
 * Turns the compact rows into entries, so that the package name is written once per group rather
 * than in each id.
 */
function themePackage(name: string, rows: readonly Row[]): ThemePackage {
  const themes = rows.map(([fn, label, bg, panel, border, grid]) => {
    // With "ggplot2" and "theme_bw" the id becomes "ggplot2::theme_bw". An empty fn short-circuits
    // and stays empty, without a stray "ggplot2::", which is how a chart's theme base denotes
    // ggplot2's own look.
    return { id: fn && `${name}::${fn}`, label, bg, panel, border, grid }
  })
  return { name, themes }
}

/**
 * The ids built here are the form in which a chart holds its theme. The Minimal row yields
 * "ggplot2::theme_minimal", the base of a new chart, so renaming that function means changing the
 * default in the model as well.
 */
export const THEME_PACKAGES: readonly ThemePackage[] = [
  themePackage('ggplot2', [
    ['', 'Default', '#e8eaf0', '#e8eaf0', '#888', '#cccccc'],
    ['theme_gray', 'Gray', '#ebebeb', '#ebebeb', 'none', '#ffffff'],
    ['theme_bw', 'B & W', '#ffffff', '#ffffff', '#333333', '#dddddd'],
    ['theme_linedraw', 'Linedraw', '#ffffff', '#ffffff', '#000000', '#aaaaaa'],
    ['theme_light', 'Light', '#ffffff', '#ffffff', '#cccccc', '#eeeeee'],
    ['theme_dark', 'Dark', '#595959', '#3a3a3a', '#595959', '#424242'],
    ['theme_minimal', 'Minimal', '#ffffff', '#ffffff', 'none', '#eeeeee'],
    ['theme_classic', 'Classic', '#ffffff', '#ffffff', '#333333', 'none'],
    ['theme_void', 'Void', '#ffffff', '#ffffff', 'none', 'none'],
  ]),
  themePackage('ggthemes', [
    ['theme_economist', 'Economist', '#d5e4eb', '#d5e4eb', '#6794a7', '#b2c4ce'],
    ['theme_economist_white', 'Economist W', '#ffffff', '#ffffff', '#6794a7', '#cbdde9'],
    ['theme_fivethirtyeight', '538', '#f0f0f0', '#f0f0f0', 'none', '#cbcbcb'],
    ['theme_tufte', 'Tufte', '#fffff8', '#fffff8', 'none', 'none'],
    ['theme_wsj', 'WSJ', '#f5efe1', '#f5efe1', '#666666', 'none'],
    ['theme_stata', 'Stata', '#ebebeb', '#ebebeb', '#888888', '#ffffff'],
    ['theme_excel_new', 'Excel', '#ffffff', '#ffffff', '#aeaaaa', '#d6d6d6'],
    ['theme_few', 'Few', '#ffffff', '#ffffff', '#333333', '#e2e2e2'],
    ['theme_gdocs', 'Google', '#ffffff', '#ffffff', '#999999', '#dddddd'],
    ['theme_hc', 'Highcharts', '#ffffff', '#ffffff', '#cccccc', '#e6e6e6'],
    ['theme_solarized', 'Solarized', '#fdf6e3', '#fdf6e3', '#93a1a1', '#eee8d5'],
    ['theme_pander', 'Pander', '#ffffff', '#ffffff', '#555555', '#dddddd'],
    ['theme_clean', 'Clean', '#ffffff', '#ffffff', '#333333', '#bbbbbb'],
    ['theme_base', 'Base R', '#ffffff', '#ffffff', '#333333', '#ffffff'],
  ]),
  themePackage('hrbrthemes', [
    ['theme_ipsum', 'ipsum', '#ffffff', '#ffffff', 'none', '#eeeeee'],
    ['theme_ipsum_rc', 'ipsum RC', '#f8f8f0', '#f8f8f0', 'none', '#e2e2e2'],
    ['theme_ipsum_ps', 'ipsum PS', '#ffffff', '#ffffff', 'none', '#eeeeee'],
    ['theme_ipsum_pub', 'ipsum Pub', '#ffffff', '#ffffff', 'none', '#eeeeee'],
    ['theme_modern_rc', 'Modern RC', '#252a32', '#252a32', 'none', '#3a3f4c'],
    ['theme_ft_rc', 'FT RC', '#1d2128', '#1d2128', 'none', '#2d3140'],
  ]),
  themePackage('cowplot', [
    ['theme_cowplot', 'Cowplot', '#ffffff', '#ffffff', '#000000', 'none'],
    ['theme_minimal_grid', 'Min. Grid', '#ffffff', '#ffffff', 'none', '#eeeeee'],
    ['theme_minimal_hgrid', 'H Grid', '#ffffff', '#ffffff', 'none', '#eeeeee'],
    ['theme_minimal_vgrid', 'V Grid', '#ffffff', '#ffffff', 'none', '#eeeeee'],
    ['theme_half_open', 'Half Open', '#ffffff', '#ffffff', '#000000', 'none'],
  ]),
  themePackage('ggpubr', [
    ['theme_pubr', 'Publication', '#ffffff', '#ffffff', '#000000', 'none'],
    ['theme_pubclean', 'Pub Clean', '#ffffff', '#ffffff', 'none', '#eeeeee'],
  ]),
]

/**
 * These are full ids and must equal what themePackage builds, character for character. They are
 * the rows above whose panel colour is dark, such as #3a3a3a for theme_dark. Nothing derives the
 * list from the colours, so another dark theme has to be entered in both places.
 */
export const DARK_PANEL_THEMES = ['ggplot2::theme_dark', 'hrbrthemes::theme_modern_rc', 'hrbrthemes::theme_ft_rc']
