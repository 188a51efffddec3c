/*
 * Shows the current selection mode as a toggle button, with a menu beside it to change the mode.
 * Mode and active state both come from the selection store, so the icon, label and tick follow
 * changes made elsewhere.
 */
import { Check, ChevronDown, Lasso, MousePointer2 } from 'lucide-react'
import { DropdownMenu, MenuItem } from '@/core/components/DropdownMenu'
import { IconButton } from '@/core/components/IconButton'
import { type SelectMode, useSelectionStore } from '@/layers/selection-store'

/**
 * Keyed by the store's mode values, since the button looks its label and icon up by the current
 * mode.
 */
const MODES = {
  point: { label: 'Point Select', icon: MousePointer2 },
  lasso: { label: 'Lasso Select', icon: Lasso },
}

/**
 * Picking a mode also switches the tool on, even when the mode is the current one. Only the main
 * button can switch it off here.
 */
function choose(mode: SelectMode): void {
  const { setSelectMode, setSelectToolActive } = useSelectionStore.getState()
  setSelectMode(mode)
  setSelectToolActive(true)
}

/** The tool that selects rows on the map, with the menu of its modes. */
export function SelectTool() {
  const current = useSelectionStore((selection) => selection.selectMode)
  const isActive = useSelectionStore((selection) => selection.isSelectActive)
  const { label, icon } = MODES[current]
  const chevron = (
    <IconButton
      icon={ChevronDown}
      label="Selection mode"
      className="w-4 aria-expanded:rotate-180"
      iconClassName="size-3"
    />
  )
  return (
    <div className="flex">
      <IconButton
        icon={icon}
        label={isActive ? `${label} (active — click to deactivate)` : label}
        active={isActive}
        large
        onClick={() => useSelectionStore.getState().toggleSelectTool()}
      />
      <DropdownMenu trigger={chevron}>
        {(['point', 'lasso'] as const).map((mode) => (
          <MenuItem key={mode} icon={MODES[mode].icon} onSelect={() => choose(mode)}>
            <span className="flex-1">{MODES[mode].label}</span>
            {mode === current && <Check className="size-3.5 text-accent" />}
          </MenuItem>
        ))}
      </DropdownMenu>
    </div>
  )
}
