/*
 * Shows the themes as a grid of preview cards, and a click on one makes it the current theme at
 * once. The theme store is the only state: a card writes the chosen id to it and reads back from
 * it whether it is the current one.
 */
import { cn } from '@/core/components/cn'
import type { ThemeDefinition } from '@/core/themes/definition'
import { SceneArt } from '@/core/themes/SceneArt'
import { useThemeStore } from '@/core/themes/store'
import { THEME_LIST } from '@/core/themes/themes'

export function ThemePicker() {
  return (
    <div className="grid grid-cols-3 gap-2">
      {THEME_LIST.map((theme) => (
        <ThemeCard key={theme.id} theme={theme} />
      ))}
    </div>
  )
}

function ThemeCard({ theme: { id, label } }: { theme: ThemeDefinition }) {
  // The selector yields a boolean, so a change of theme renders again just the card that was
  // current and the one that now is.
  const isCurrent = useThemeStore((s) => s.current === id)
  return (
    <button
      type="button"
      aria-pressed={isCurrent}
      onClick={() => useThemeStore.getState().setTheme(id)}
      className={cn(
        'group overflow-hidden rounded-md border outline-offset-2 transition-colors',
        isCurrent ? 'border-accent font-medium ring-1 ring-accent' : 'text-soft hover:border-muted',
      )}
    >
      <SceneArt
        themeId={id}
        className={cn('h-16 w-full transition-opacity', !isCurrent && 'opacity-90 group-hover:opacity-100')}
      />
      <span className="block truncate px-2 py-0.5">{label}</span>
    </button>
  )
}
