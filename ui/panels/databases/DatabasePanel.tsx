/*
 * Lays out the database panel: header buttons, search box, error bar, tree and a footer that sums
 * up the open files. Nearly all of its state lives in the database store, which the action
 * handlers write to and this component and the tree read from. Only the visibility of the create
 * dialog is local. Mounting the panel loads the preferences, the workspace listing and the recent
 * files.
 */
import { FolderOpen, FolderTree, Plus, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '@/core/components/Button'
import { ErrorLine } from '@/core/components/fields'
import { IconButton } from '@/core/components/IconButton'
import { Panel, PanelHeader, SearchBox } from '@/core/components/Panel'
import { RefreshButton } from '@/core/components/RefreshButton'
import { Spinner } from '@/core/components/Spinner'
import { useDatabaseStore } from '@/core/stores/databases'
import { handleCreated, handleOpenFromDialog, handleRefresh, refreshRecents } from './actions'
import { CreateDatabaseDialog } from './CreateDatabaseDialog'
import { DatabaseTree } from './DatabaseTree'
import { openSummary } from './model'
import { handlePickWorkspace, loadDatabasePrefs, refreshWorkspace } from './workspace'

export function DatabasePanel() {
  // Called without a selector, so any change in the store renders the panel again.
  const { searchQuery, isLoading, error, openDbs, setSearchQuery, setError, toggleOpen } = useDatabaseStore()
  // The dialog is mounted only while this is true, so it starts with an empty name each time it is
  // opened.
  const [showCreate, setShowCreate] = useState(false)

  // Runs on mount only. The workspace is read after the preferences have been loaded, while the
  // recents, which come from R, are requested without waiting for either.
  useEffect(() => {
    // Side by side: the files of the workspace need not wait for a busy R.
    void loadDatabasePrefs().then(refreshWorkspace)
    void refreshRecents()
  }, [])

  // The dialog goes first, then both lists are refreshed and the new file is opened. If opening
  // fails, the message appears in the panel's error bar, as the dialog is gone by then.
  function onCreated(filePath: string) {
    setShowCreate(false)
    void handleCreated(filePath)
  }

  return (
    <Panel label="Databases">
      <PanelHeader title="Databases">
        <RefreshButton busy={isLoading} onClick={handleRefresh} />
        <IconButton icon={Plus} label="Create database" onClick={() => setShowCreate(true)} />
        <IconButton icon={FolderOpen} label="Open .Tvik file" onClick={handleOpenFromDialog} />
        <IconButton icon={X} label="Close panel" onClick={toggleOpen} />
      </PanelHeader>
      <SearchBox
        className="mx-2 mt-2"
        placeholder="Search databases & objects..."
        value={searchQuery}
        onChange={setSearchQuery}
      />
      <div className="flex flex-none gap-1 px-2 py-1">
        <Button variant="ghost" size="xs" onClick={() => setShowCreate(true)}>
          <Plus /> Create
        </Button>
        <Button variant="ghost" size="xs" title="Choose workspace folder" onClick={handlePickWorkspace}>
          <FolderTree /> Workspace
        </Button>
      </div>
      {error !== null && (
        <div className="flex flex-none items-center bg-error/10 pr-1.5 pl-3">
          <ErrorLine title={error} className="flex-1 truncate">
            {error}
          </ErrorLine>
          <IconButton icon={X} label="Dismiss error" onClick={() => setError(null)} />
        </div>
      )}
      <DatabaseTree />
      <footer className="flex h-6 flex-none items-center justify-between border-t px-3 text-2xs text-muted">
        {openSummary(openDbs)}
        {isLoading && <Spinner className="size-3" />}
      </footer>
      {showCreate && <CreateDatabaseDialog onCreated={onCreated} onCancel={() => setShowCreate(false)} />}
    </Panel>
  )
}
