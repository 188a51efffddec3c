/*
 * Shows installed packages grouped by library, with a checkbox to load or unload each and a menu
 * to update or remove it. The rows are derived from the store's libraries, the search text and the
 * collapsed paths that the parent owns. User actions go to the functions in actions, whose changes
 * come back through the store. An update passes through a version check first, and only a package
 * that is already current brings up the confirmation.
 */
import { useMemo, useState } from 'react'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { ContextMenu, type ContextMenuItem } from '@/core/components/ContextMenu'
import { cn } from '@/core/components/cn'
import { Checkbox } from '@/core/components/fields'
import { Spinner } from '@/core/components/Spinner'
import type { PackageInfo } from '@/core/r/protocol'
import { usePackagesStore } from '@/core/stores/packages'
import { LineTag, Tree, TreeLine } from '../Tree'
import { toggled } from '../tree-keys'
import { doUpdate, handleContextRemove, handleContextUpdate, handleToggle, type InstalledPackage } from './actions'
import { type PackageRow, packageRows } from './model'

/**
 * The parent holds the set; the tree reports a replacement and doesn't change it in place.
 */
type PackageTreeProps = { collapsedPaths: ReadonlySet<string>; onCollapse(paths: ReadonlySet<string>): void }

export function PackageTree({ collapsedPaths, onCollapse }: PackageTreeProps) {
  const { libraries, searchQuery } = usePackagesStore()
  // The package waiting for the user's answer, or null when there is nothing to ask. It carries
  // name and libPath, so it can be passed to doUpdate as it is.
  const [versionConfirm, setVersionConfirm] = useState<(InstalledPackage & { installedVer: string }) | null>(null)
  const rows = useMemo(
    () => packageRows(libraries, searchQuery, collapsedPaths),
    [libraries, searchQuery, collapsedPaths],
  )

  // Built only for rows with info, so library rows have no menu. The target includes the library
  // path, because the same package may be installed in several libraries.
  const menuItems = (target: InstalledPackage): ContextMenuItem[] => [
    {
      label: 'Update package',
      // The callback runs only if the check finds the package current. Otherwise, also when the
      // check fails, handleContextUpdate starts the update itself. The version can be an empty
      // string, which the dialog text then leaves out.
      onClick: () => handleContextUpdate(target, (installedVer) => setVersionConfirm({ ...target, installedVer })),
    },
    { label: 'Remove package', destructive: true, onClick: () => handleContextRemove(target) },
  ]

  return (
    <>
      <Tree
        label="Installed packages"
        rows={rows}
        onToggle={({ libPath }) => onCollapse(toggled(collapsedPaths, libPath))}
        onActivate={({ info }) => info && handleToggle(info)}
        menu={({ info, libPath }, place) =>
          info && <ContextMenu items={menuItems({ name: info.name, libPath })} {...place} />
        }
      >
        {(row) => (row.info ? <PackageItem info={row.info} /> : <LibraryHeader row={row} />)}
      </Tree>
      {versionConfirm && (
        <ConfirmDialog
          title="Already up to date"
          persistent
          confirmLabel="Update anyway"
          onCancel={() => setVersionConfirm(null)}
          onConfirm={() => {
            // This closes the dialog before the job starts. The next line still has its target,
            // since versionConfirm is the value captured by this render.
            setVersionConfirm(null)
            void doUpdate(versionConfirm)
          }}
        >
          <b className="font-semibold text-fg">{versionConfirm.name}</b>
          {versionConfirm.installedVer && ` ${versionConfirm.installedVer}`} is already the latest CRAN version. Update
          anyway?
        </ConfirmDialog>
      )}
    </>
  )
}

function LibraryHeader({ row }: { row: PackageRow }) {
  return (
    <TreeLine indent={0.5} expanded={row.expanded} title={row.libPath} className="text-2xs text-muted">
      <span className="truncate">{row.libPath}</span>
    </TreeLine>
  )
}

/**
 * The busy state goes by name alone, so a package found in two libraries shows the spinner in both
 * rows. Base packages are dimmed and marked aria-disabled, but a click still calls handleToggle,
 * which returns at once for them.
 */
function PackageItem({ info }: { info: PackageInfo }) {
  const isBusy = usePackagesStore((s) => s.loadingPackages.has(info.name))
  const name = <span className="truncate font-medium">{info.name}</span>
  return (
    <TreeLine indent={0.5} className={cn(info.isBase && 'opacity-60')}>
      {isBusy ? (
        <span className="flex min-w-0 items-center gap-2">
          <Spinner className="size-3.5" />
          {name}
        </span>
      ) : (
        <Checkbox
          tabIndex={-1}
          aria-disabled={info.isBase}
          className={cn('h-full', !info.isBase && 'cursor-pointer')}
          checked={info.loaded}
          onChange={() => handleToggle(info)}
        >
          {name}
        </Checkbox>
      )}
      <LineTag>{info.version}</LineTag>
    </TreeLine>
  )
}
