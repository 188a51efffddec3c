/*
 * Lays out the environment panel: header buttons, search box, save and load menus, the field for a
 * new environment's name and the object tree. The environments, search and filter live in the
 * shared store, while the foldings and waiting save conflicts are local state. EnvironmentTree
 * gets the foldings and reports back through onFlip and onConflict. Each reported conflict joins a
 * queue whose head is shown in a dialog, and closing that dialog brings up the next.
 */
import { Eye, Plus, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { IconButton } from '@/core/components/IconButton'
import { Panel, PanelHeader, SearchBox } from '@/core/components/Panel'
import { RefreshButton } from '@/core/components/RefreshButton'
import { fetchEnvironments } from '@/core/r/environments'
import { useEnvironmentStore } from '@/core/stores/environment'
import { SaveConflictDialog } from '../databases/SaveConflictDialog'
import type { SaveConflict } from '../databases/save-object'
import { ListingBody } from '../parts'
import { handleCreateEnv } from './actions'
import { LoadMenu, SaveMenu } from './DataFileMenus'
import { EnvironmentTree } from './EnvironmentTree'
import { isListed } from './model'
import { NameInput } from './NameInput'

export function EnvironmentPanel() {
  // Called without a selector, so the panel renders again on any change of this store. What is
  // left in `store` serves for its actions.
  const { environments, isLoading, error, searchQuery, userFilterActive, ...store } = useEnvironmentStore()
  const [isNaming, setNaming] = useState(false)
  // Kept here, so that the foldings outlast an error in the tree's place.
  const [flipped, setFlipped] = useState<ReadonlySet<string>>(new Set())
  const [conflicts, setConflicts] = useState<SaveConflict[]>([])
  // One question at a time, and none about an object that is gone.
  const [conflict, ...later] = conflicts
  // Setting state while rendering makes React start over with the shorter list before anything is
  // shown. Each pass drops one stale head, so with [gone, gone, listed] two passes are discarded
  // and the third conflict is asked about. The list shrinks every time, which ends the loop.
  if (conflict && !isListed(environments, conflict.source)) setConflicts(later)

  useEffect(() => {
    // Fetches only when nothing is listed yet, so mounting the panel again reuses the listing in
    // the store. Reading through getState keeps the environments out of the effect's dependencies.
    if (useEnvironmentStore.getState().environments.length === 0) void fetchEnvironments()
  }, [])

  // An empty environment name submits false, which keeps the input open. New conflicts are
  // appended with an updater function, so two that arrive before a render are both kept. The
  // dialog's key is made from the conflict, so React mounts a fresh dialog for a different
  // question and no input carries over.
  return (
    <Panel label="Environment">
      <PanelHeader title="Environment">
        <RefreshButton busy={isLoading} onClick={() => fetchEnvironments()} />
        <IconButton
          icon={Eye}
          label={userFilterActive ? 'Show non-user objects' : 'Hide non-user objects'}
          active={!userFilterActive}
          onClick={() => store.setUserFilterActive(!userFilterActive)}
        />
        <IconButton icon={Plus} label="New Environment" onClick={() => setNaming(true)} />
        <IconButton icon={X} label="Close panel" onClick={store.toggleOpen} />
      </PanelHeader>
      <SearchBox
        className="mx-2 mt-2"
        placeholder="Search objects..."
        value={searchQuery}
        onChange={store.setSearchQuery}
      />
      <div className="flex flex-none gap-1 px-2 py-1">
        <SaveMenu />
        <LoadMenu />
      </div>
      {isNaming && (
        <div className="flex-none px-2 pb-1">
          <NameInput
            aria-label="Environment name"
            placeholder="Environment name..."
            onSubmit={async (name) => name !== '' && handleCreateEnv(name)}
            onClose={() => setNaming(false)}
          />
        </div>
      )}
      <ListingBody
        isFirstLoad={isLoading && environments.length === 0}
        error={error}
        onRetry={() => fetchEnvironments()}
      >
        <EnvironmentTree
          flipped={flipped}
          onFlip={setFlipped}
          onConflict={(found) => setConflicts((waiting) => [...waiting, found])}
        />
      </ListingBody>
      {conflict && (
        <SaveConflictDialog
          key={`${conflict.source} ${conflict.databaseName} ${conflict.objectName}`}
          conflict={conflict}
          onClose={() => setConflicts(later)}
        />
      )}
    </Panel>
  )
}
