/*
 * Two dropdown menus over the environments in the store, one for saving .RData and one for loading
 * it. Saving collects ticks by name in local state, resolves them to environments and hands these
 * to handleSave in one go. Loading needs no selection: a click passes a single environment to
 * handleLoad. The ticks are cleared whenever the save menu opens, so no choice carries over from
 * the time before.
 */
import { FolderOpen, Save } from 'lucide-react'
import { useState } from 'react'
import { Button } from '@/core/components/Button'
import { DropdownMenu, MenuCheckItem, MenuItem, MenuLabel, MenuSeparator } from '@/core/components/DropdownMenu'
import { useEnvironmentStore } from '@/core/stores/environment'
import { toggled } from '../tree-keys'
import { handleLoad, handleSave } from './actions'

/** Offers every environment, whatever the filter and the search hide. */
export function SaveMenu() {
  const environments = useEnvironmentStore((s) => s.environments)
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set())
  // Ticks are names, looked up in the current listing at every render, so an environment that has
  // vanished drops out by itself. With A and B ticked and B gone, the entry reads 'Save (1)'; with
  // none left it is disabled. The order is that of ticking.
  const chosen = [...ticked].flatMap((name) => environments.find((entry) => entry.name === name) ?? [])
  return (
    <DropdownMenu
      className="flex flex-col"
      onOpenChange={(open) => open && setTicked(new Set())}
      trigger={
        <Button variant="ghost" size="xs" title="Save .RData">
          <Save /> Save
        </Button>
      }
    >
      <MenuLabel>Select environments to save</MenuLabel>
      <div className="min-h-0 overflow-y-auto">
        {environments.map(({ name }, position) => (
          <MenuCheckItem
            key={position}
            className="relative before:absolute before:size-3.5 before:rounded-sm before:border before:border-muted/70"
            checked={ticked.has(name)}
            onCheckedChange={() => setTicked(toggled(ticked, name))}
          >
            <span className="truncate">{name}</span>
          </MenuCheckItem>
        ))}
      </div>
      <MenuSeparator />
      <MenuItem icon={Save} className="font-medium" disabled={chosen.length === 0} onSelect={() => handleSave(chosen)}>
        Save ({chosen.length})
      </MenuItem>
    </DropdownMenu>
  )
}

/**
 * Environments on the search path are not offered as a place to load into.
 */
export function LoadMenu() {
  // The filter stands outside the selector on purpose: inside, it would return a new array at each
  // call, which zustand takes for a change of state.
  const writableEnvs = useEnvironmentStore((s) => s.environments).filter(({ isSearchPath }) => !isSearchPath)
  return (
    <DropdownMenu
      trigger={
        <Button variant="ghost" size="xs" title="Load .RData">
          <FolderOpen /> Load
        </Button>
      }
    >
      {writableEnvs.map((entry, position) => (
        <MenuItem key={position} onSelect={() => handleLoad(entry)}>
          <span className="truncate">{entry.name}</span>
        </MenuItem>
      ))}
    </DropdownMenu>
  )
}
