/*
 * Keeps the chosen theme and interface scale in step in three places: the root element's styles, a
 * JSON file and a zustand store that components read. A user's change goes to the page first, then
 * to the file without waiting for the write, then to the store. At start `restoreTheme` goes the
 * other way, from the file to the page and the store. Theme ids are looked up through `themeOf`,
 * because the file may hold an id that is no longer in the list.
 */
import { create } from 'zustand'
import { createJsonFileStore } from '../json-file'
import { useBasemapStore } from './basemap-store'
import { THEMES, themeOf } from './themes'
import { readUiScale, stepUiScale } from './ui-scale'

const file = createJsonFileStore('theme.json', 'Theme')

/**
 * Pairs of the variable to set and the theme variable its value comes from.
 */
const LIGHT_ONLY_VARS = [
  ['--background', '--geo-bg'],
  ['--foreground', '--geo-fg'],
  ['--border', '--geo-border'],
] as const

export function applyTheme(id: string): void {
  const { vars, isDark } = themeOf(id)
  const { style, classList } = document.documentElement
  // Nothing is removed here, so a variable that the next theme lacks would keep the value of the
  // previous one.
  for (const [name, value] of Object.entries(vars)) style.setProperty(name, value)
  classList.toggle('dark', isDark)
  for (const [name, source] of LIGHT_ONLY_VARS) {
    // Inline values outrank the style sheet, so those left by a light theme would otherwise stay
    // in force under a dark one.
    if (isDark) style.removeProperty(name)
    else style.setProperty(name, vars[source])
  }
}

export function applyUiScale(scale: number): void {
  // Sizes in rem follow the root font size: a scale of 1.5 makes 1rem 24px.
  document.documentElement.style.fontSize = `${16 * scale}px`
}

/**
 * A string is returned even if no theme has that id; a missing or non-string value becomes 'dark'.
 */
export async function loadTheme(): Promise<string> {
  const { theme } = await file.read()
  return typeof theme === 'string' ? theme : 'dark'
}

export const loadUiScale = async () => readUiScale((await file.read()).uiScale)
export const saveTheme = (theme: string) => file.merge({ theme })
export const saveUiScale = (uiScale: number) => file.merge({ uiScale })

type ThemeState = {
  /** May be an id that `THEMES` lacks: look it up with `themeOf`. */
  current: string
  editorTheme: string
  uiScale: number
  setTheme: (id: string) => void
  zoomIn: () => void
  zoomOut: () => void
}

export const useThemeStore = create<ThemeState>((set, get) => {
  const zoom = (direction: 1 | -1) => {
    // The step starts from the store's current value, so quick repeated zooms add up. At a limit
    // it returns the same scale: zooming in at 2 stays at 2.
    const uiScale = stepUiScale(get().uiScale, direction)
    applyUiScale(uiScale)
    void saveUiScale(uiScale)
    set({ uiScale })
  }
  return {
    current: 'dark',
    editorTheme: THEMES.dark.editorTheme,
    uiScale: 1,
    setTheme: (id) => {
      applyTheme(id)
      void saveTheme(id)
      set({ current: id, editorTheme: themeOf(id).editorTheme })
      // A basemap override does not outlast a change of theme. `restoreTheme` leaves the override
      // alone.
      useBasemapStore.getState().setOverride(null)
    },
    zoomIn: () => zoom(1),
    zoomOut: () => zoom(-1),
  }
})

/** Puts the stored theme and scale in place without writing them back. */
export async function restoreTheme(): Promise<void> {
  // Both values are loaded before anything is applied, so theme and scale change together.
  const [current, uiScale] = await Promise.all([loadTheme(), loadUiScale()])
  applyTheme(current)
  applyUiScale(uiScale)
  useThemeStore.setState({ current, editorTheme: themeOf(current).editorTheme, uiScale })
}
