/*
 * Lays out the package panel: a header with actions, a search box, the tree of installed packages
 * and three dialogs. The package data and the search text live in the packages store, which the
 * tree reads for itself, while the open dialog and the collapsed libraries are local state. The
 * dialogs are rendered even while closed, and get their libraries from here.
 */
import { ArrowUpToLine, Download, FolderPlus, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { IconButton } from '@/core/components/IconButton'
import { Panel, PanelHeader, SearchBox } from '@/core/components/Panel'
import { RefreshButton } from '@/core/components/RefreshButton'
import { usePackagesStore } from '@/core/stores/packages'
import { ListingBody } from '../parts'
import { AddLibraryDialog } from './AddLibraryDialog'
import { InstallPackageDialog } from './InstallPackageDialog'
import { PackageTree } from './PackageTree'
import { UpdatePackagesDialog } from './UpdatePackagesDialog'

export function PackagePanel() {
  const { libraries, isLoading, error, searchQuery, setSearchQuery, refreshPackages, toggleOpen } = usePackagesStore()
  // One value for all three dialogs, so two can't be open at once.
  const [dialog, setDialog] = useState<'library' | 'install' | 'update' | null>(null)
  // Kept here and not in PackageTree, so the choice outlasts the tree if that is unmounted.
  const [collapsedPaths, setCollapsedPaths] = useState<ReadonlySet<string>>(new Set())
  const close = () => setDialog(null)

  useEffect(() => {
    // Fetches on mount only when the store holds no libraries. Reading through getState keeps the
    // list out of the effect's dependencies, so an empty reply doesn't set off another fetch.
    if (usePackagesStore.getState().libraries.length === 0) void refreshPackages()
  }, [refreshPackages])

  return (
    <Panel label="Packages">
      <PanelHeader title="Packages">
        <IconButton icon={FolderPlus} label="Add library path" onClick={() => setDialog('library')} />
        <IconButton icon={Download} label="Install package" onClick={() => setDialog('install')} />
        <IconButton icon={ArrowUpToLine} label="Update packages" onClick={() => setDialog('update')} />
        <RefreshButton label="Refresh packages" busy={isLoading} onClick={refreshPackages} />
        <IconButton icon={X} label="Close panel" onClick={toggleOpen} />
      </PanelHeader>
      <SearchBox className="m-2 mb-1" placeholder="Search packages..." value={searchQuery} onChange={setSearchQuery} />
      <ListingBody isFirstLoad={isLoading && libraries.length === 0} error={error} onRetry={refreshPackages}>
        <PackageTree collapsedPaths={collapsedPaths} onCollapse={setCollapsedPaths} />
      </ListingBody>
      <InstallPackageDialog open={dialog === 'install'} onClose={close} libraries={libraries} />
      <UpdatePackagesDialog open={dialog === 'update'} onClose={close} libraries={libraries} />
      <AddLibraryDialog open={dialog === 'library'} onClose={close} />
    </Panel>
  )
}
