/*
 * Turns the database store into a flat list of rows and shows them as a tree with context menus.
 * Toggling a row goes to the store or to an action, depending on its kind. Menu entries that need
 * an answer first put a question into local state, which decides whether the delete confirmation
 * or the connect prompt is shown.
 */
import { useMemo, useState } from 'react'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { ContextMenu } from '@/core/components/ContextMenu'
import { useDatabaseStore } from '@/core/stores/databases'
import { Tree } from '../Tree'
import { handleDeleteObject, openDatabase } from './actions'
import { ConnectDialog } from './ConnectDialog'
import { menuItems, type Question } from './menus'
import { type DatabaseRow, databaseRows } from './model'
import { drawRow, rowHeight } from './rows'
import { toggleFolder } from './workspace'

/**
 * A closed database has nothing to unfold yet, so toggling it opens the file, which is stored as
 * expanded. Later toggles only fold it. Object and data file rows match no branch and do nothing.
 */
function toggle(row: DatabaseRow): void {
  const store = useDatabaseStore.getState()
  if (row.kind === 'recents') store.toggleRecentsExpanded()
  else if (row.kind === 'workspace') store.toggleWorkspaceExpanded()
  else if (row.kind === 'folder') void toggleFolder(row.path)
  else if (row.kind === 'database' && row.isOpen) store.toggleDbExpanded(row.path)
  else if (row.kind === 'database') void openDatabase(row.path)
}

export function DatabaseTree() {
  const state = useDatabaseStore()
  // The rows depend on the store alone, so asking or closing a question does not build them again.
  const rows = useMemo(() => databaseRows(state), [state])
  const [question, setQuestion] = useState<Question | null>(null)
  const close = () => setQuestion(null)

  return (
    <>
      <Tree
        label="Databases and files"
        rows={rows}
        rowHeight={rowHeight}
        onToggle={toggle}
        foldsOnClick={({ level }) => level === 1}
        menu={(row, place) => {
          // Rows without a menu give null here, which is passed on in place of a menu.
          const items = menuItems(row, setQuestion)
          return items && <ContextMenu items={items} {...place} />
        }}
      >
        {drawRow}
      </Tree>
      {question?.about === 'delete' ? (
        <ConfirmDialog
          title="Delete object"
          confirmLabel="OK"
          destructive
          onCancel={close}
          onConfirm={() => {
            // Closed before the deletion starts, so the dialog does not wait for R. The handler
            // still holds its question, and a failure goes to the error bar.
            close()
            void handleDeleteObject(question.object)
          }}
        >
          {`Delete "${question.object.name}" from this database?`}
        </ConfirmDialog>
      ) : (
        question && <ConnectDialog object={question.object} mode={question.about} onClose={close} />
      )}
    </>
  )
}
