/*
 * Shows the current project as a button with the state of R, and opens a menu to save it, switch
 * to another or start a new one. What it displays comes from the session and project stores; the
 * work is done by operations from other modules, each resolving to a boolean that is ignored here.
 * One busy flag covers them all, so the menu can't be opened for a second operation while one
 * runs.
 */
import { ChevronDown, FilePlus, FolderOpen, Save, SaveAll } from 'lucide-react'
import { useState } from 'react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { DropdownMenu, MenuItem, MenuLabel, MenuSeparator } from '@/core/components/DropdownMenu'
import { Spinner } from '@/core/components/Spinner'
import { useSessionStore } from '@/core/stores/session'
import { STATUS_COLOR, STATUS_LABEL } from '../lifecycle/status'
import { guardSwitch } from './leave'
import { loadProject, loadProjectFromPath, newProject } from './open'
import { saveCurrentProject, saveProjectAs } from './save'
import { useProjectStore } from './store'

export function ProjectDropdown() {
  const rStatus = useSessionStore((s) => s.rStatus)
  const { name, path, isDirty, recents } = useProjectStore()
  const [busy, setBusy] = useState(false)
  const isScratch = path === null

  // Makes a menu handler of an operation. The flag is cleared in finally, so the button comes back
  // after a failure or a cancelled dialog too.
  const run = (operation: () => Promise<boolean>) => () => {
    setBusy(true)
    void operation().finally(() => setBusy(false))
  }
  // For operations that leave the current project. The guard is part of the run, so the button
  // stays busy while its questions are open, and a false from it ends the run before the operation
  // starts.
  const switchBy = (operation: () => Promise<boolean>) => run(async () => (await guardSwitch()) && operation())

  // A disabled button keeps its pointer events here, or neither the wait cursor nor the title
  // would appear.
  const trigger = (
    <Button
      variant="ghost"
      size="xs"
      aria-label={`Project ${name}`}
      title={STATUS_LABEL[rStatus]}
      disabled={busy}
      className="min-w-0 shrink px-2 text-sm text-soft disabled:pointer-events-auto disabled:cursor-wait aria-expanded:bg-hover"
    >
      <span className={cn('size-1.75 flex-none rounded-full', STATUS_COLOR[rStatus])} />
      <span className="max-w-48 truncate">{name}</span>
      {isDirty && !isScratch && (
        <span title="Unsaved changes" className="text-warning">
          •
        </span>
      )}
      {busy ? <Spinner /> : <ChevronDown className="text-muted" />}
    </Button>
  )

  // Save and Save As skip guardSwitch, as they don't replace the open project. Recent entries are
  // keyed by path because two projects can share a name.
  return (
    <DropdownMenu trigger={trigger} align="end" className="w-72">
      <MenuItem
        icon={Save}
        disabled={isScratch}
        title={isScratch ? 'The scratch project can’t be saved — use Save As' : undefined}
        className="data-disabled:cursor-not-allowed"
        onSelect={run(saveCurrentProject)}
      >
        Save
      </MenuItem>
      <MenuItem icon={SaveAll} onSelect={run(saveProjectAs)}>
        Save As…
      </MenuItem>
      <MenuItem icon={FilePlus} onSelect={switchBy(newProject)}>
        New
      </MenuItem>
      <MenuItem icon={FolderOpen} onSelect={switchBy(loadProject)}>
        Load…
      </MenuItem>
      <MenuSeparator />
      <MenuLabel>Recent Projects</MenuLabel>
      {recents.length === 0 && <p className="px-2 pb-1.5 text-muted">No recent projects</p>}
      {recents.map((recent) => (
        <MenuItem
          key={recent.path}
          title={recent.path}
          className="grid h-auto gap-0 py-1"
          onSelect={switchBy(() => loadProjectFromPath(recent.path))}
        >
          <span className="truncate">{recent.name}</span>
          <span className="truncate text-2xs text-muted">{recent.path}</span>
        </MenuItem>
      ))}
    </DropdownMenu>
  )
}
