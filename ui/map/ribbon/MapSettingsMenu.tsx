/*
 * Offers a menu with a switch and a settings button each for the legend and the north arrow. The
 * switches read and write the spatial store, so the map and the menu share one state. Which
 * settings dialog is open is known only here.
 */
import { Settings, Settings2 } from 'lucide-react'
import { useState } from 'react'
import { DropdownMenu, MenuCheckItem, MenuItem } from '@/core/components/DropdownMenu'
import { IconButton } from '@/core/components/IconButton'
import { Tooltip } from '@/core/components/Tooltip'
import { useSpatialStore } from '@/layers/spatial-store'
import { LegendSettingsDialog } from '../decorations/LegendSettingsDialog'
import { NorthArrowSettingsDialog } from '../decorations/NorthArrowSettingsDialog'

type SettingsToggleProps = { label: string; checked: boolean; onChange(next: boolean): void; onSettingsClick(): void }

/**
 * Two menu items share one row: the wide one switches, the narrow one opens the settings without
 * switching. The narrow one is hidden by opacity alone, so the keyboard can still reach it, and
 * focus anywhere in the row reveals it.
 */
function SettingsToggle({ label, checked, onChange, onSettingsClick }: SettingsToggleProps) {
  return (
    <div className="group flex">
      <MenuCheckItem checked={checked} onCheckedChange={onChange} className="flex-1">
        {label}
      </MenuCheckItem>
      <Tooltip text={`${label} settings`}>
        <MenuItem
          icon={Settings}
          aria-label={`${label} settings`}
          className="px-1.5 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
          onSelect={onSettingsClick}
        />
      </Tooltip>
    </div>
  )
}

/** Switches the legend and the north arrow, and opens their settings. */
export function MapSettingsMenu() {
  const showLegend = useSpatialStore((spatial) => spatial.showLegend)
  const showNorthArrow = useSpatialStore((spatial) => spatial.showNorthArrow)
  // The setters are taken once per render without subscribing; only the two flags above cause a
  // redraw.
  const { setShowLegend, setShowNorthArrow } = useSpatialStore.getState()
  // One value for both dialogs, so they can't be open together. The dialogs stand beside the menu,
  // not inside it, and so don't depend on its contents staying mounted.
  const [dialog, setDialog] = useState<'legend' | 'arrow' | null>(null)
  return (
    <>
      <DropdownMenu trigger={<IconButton icon={Settings2} label="Map Settings" />} align="end" className="w-44">
        <SettingsToggle
          label="Legend"
          checked={showLegend}
          onChange={setShowLegend}
          onSettingsClick={() => setDialog('legend')}
        />
        <SettingsToggle
          label="North Arrow"
          checked={showNorthArrow}
          onChange={setShowNorthArrow}
          onSettingsClick={() => setDialog('arrow')}
        />
      </DropdownMenu>
      <LegendSettingsDialog open={dialog === 'legend'} onClose={() => setDialog(null)} />
      <NorthArrowSettingsDialog open={dialog === 'arrow'} onClose={() => setDialog(null)} />
    </>
  )
}
