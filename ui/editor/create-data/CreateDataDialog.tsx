/*
 * Collects a variable name, a size and column definitions, has R create the object and opens it in
 * the data viewer. The dialog owns the form state; the column list and its rows hand edits up and
 * get the new array back. On Create the input is checked, turned into R code by buildCode and run.
 * Success opens the viewer and closes the dialog, while a failure leaves the form as it was, with
 * the error below it.
 */
import { Plus } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { Spinner } from '@/core/components/Spinner'
import { GLOBAL_ENV } from '@/core/r/code'
import { runCode } from '@/core/r/run'
import { triggerDataViewerRefresh } from '@/core/refresh-registry'
import { openDataViewer } from '@/core/stores/editor'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import { ColumnRow } from './ColumnRow'
import { buildCode, createdClass, type DataKind, type NewColumn } from './code'

/**
 * The id serves as the React key, so a row keeps its identity while its name is edited or a
 * neighbour is removed. The default CRS is read once, at creation; a later change of that setting
 * does not touch existing columns.
 */
const makeColumn = (name = 'col1'): NewColumn => ({
  id: crypto.randomUUID(),
  name,
  type: 'character',
  formula: '',
  sfGeomType: 'POINT',
  sfCrs: useSpatialSettingsStore.getState().defaultCrs,
  sfSetAsGeom: false,
})

type CreateDataDialogProps = { open: boolean; onOpenChange(open: boolean): void; type: DataKind }

/** Mounted anew for every opening, and so always starts blank. */
export function CreateDataDialog({ open, onOpenChange, type: kind }: CreateDataDialogProps) {
  const [variable, setVariable] = useState('')
  const [rows, setRows] = useState(1)
  // Passed as a function so that a column, with its random id, is made on the first render and not
  // again on later ones.
  const [columns, setColumns] = useState(() => [makeColumn()])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // A ref and not state: a create() still waiting for R holds the values of an older render, but
  // through the ref it sees that the dialog has been closed since.
  const isClosed = useRef(false)

  // Only once: the reply to a dialog that was cancelled must not close the next one.
  function close() {
    if (!isClosed.current) onOpenChange(false)
    isClosed.current = true
  }

  // Works with the name, rows and columns of the render in which Create was pressed, so typing
  // during the run does not change what is opened. Cancelling does not stop the run either; its
  // object still opens in the viewer.
  async function create() {
    const name = variable.trim()
    if (!name) return setError('Variable name is required')
    // A vector passes as well, though its row has no name field, because makeColumn supplied a
    // name.
    if (columns.some((column) => !column.name.trim())) return setError('All columns must have a name')
    setError(null)
    setBusy(true)
    // A failure comes back in the result and is shown in the dialog's own error line.
    const result = await runCode(buildCode(name, rows, columns, kind), { reportError: false })
    setBusy(false)
    if (!result.success) return setError(result.error)
    // The class is worked out from the form by createdClass, which must therefore agree with what
    // buildCode writes.
    openDataViewer(name, GLOBAL_ENV, createdClass(columns, kind), name)
    // The tab may have been open, with an older object of that name.
    triggerDataViewerRefresh(name, GLOBAL_ENV)
    close()
  }

  // Create is disabled during a run, so one dialog cannot start two at once; Cancel stays
  // available.
  const footer = (
    <>
      <CancelButton onClick={close} />
      <Button size="sm" disabled={busy} onClick={create}>
        {busy && <Spinner className="size-3.5 text-current" />}
        {busy ? 'Creating...' : 'Create'}
      </Button>
    </>
  )

  // The row count is forced to a whole number of at least 0: an empty field and -3 both give 0,
  // and 2.7 gives 2.
  return (
    <Modal
      open={open}
      onClose={close}
      title={`Create ${kind}`}
      footer={footer}
      className="w-130"
      bodyClassName="space-y-3"
    >
      <Field label="Variable name">
        <Input
          autoFocus
          placeholder="e.g. my_data"
          value={variable}
          onChange={(event) => setVariable(event.target.value)}
        />
      </Field>
      <Field label={kind === 'vector' ? 'Length' : 'Number of rows'}>
        <Input
          type="number"
          min={0}
          className="w-28"
          value={String(rows)}
          onChange={(event) => setRows(Math.max(0, Number.parseInt(event.target.value, 10) || 0))}
        />
      </Field>
      {kind === 'matrix' && (
        <p className="text-muted">Matrices are atomic — mixed types will be coerced to character.</p>
      )}
      {kind === 'data.table' && columns.some(({ type }) => type === 'sf') && (
        <p className="text-muted">
          Note: <code className="font-mono">sf::st_sf()</code> is not compatible with data.table — sf geometry columns
          will be added as plain list columns.
        </p>
      )}
      <ColumnList kind={kind} columns={columns} onChange={setColumns} />
      <ErrorLine className="whitespace-pre-wrap">{error}</ErrorLine>
    </Modal>
  )
}

/**
 * Here onChange takes the complete new array, unlike the one of a row, which takes changed fields.
 */
type ColumnListProps = { kind: DataKind; columns: NewColumn[]; onChange(columns: NewColumn[]): void }

function ColumnList({ kind, columns, onChange }: ColumnListProps) {
  // Finds the edited column by object identity, so equal names do not matter. Ticking the geometry
  // box on col2 while col1 has it sets col2 to true and col1 to false in one update; other edits
  // leave the remaining columns' values alone.
  function change(changed: NewColumn, fields: Partial<NewColumn>) {
    // Only one column can be the geometry.
    const ofOthers = fields.sfSetAsGeom ? { sfSetAsGeom: false } : {}
    onChange(columns.map((column) => ({ ...column, ...(column === changed ? fields : ofOthers) })))
  }

  // A vector has a single column, so it gets no Add button, and the last remaining column gets no
  // remove handler. Changes build new arrays, as React state must not be altered in place.
  return (
    <section className="space-y-2 pt-1">
      <h3 className="font-semibold">{kind === 'vector' ? 'Vector type' : 'Columns'}</h3>
      <ul className="space-y-1.5">
        {columns.map((column, index) => (
          <ColumnRow
            key={column.id}
            column={column}
            kind={kind}
            columnNames={columns.map(({ name }) => name)}
            onChange={(fields) => change(column, fields)}
            onRemove={columns.length > 1 ? () => onChange(columns.toSpliced(index, 1)) : undefined}
          />
        ))}
      </ul>
      {kind !== 'vector' && (
        <Button
          variant="ghost"
          size="xs"
          onClick={() => onChange([...columns, makeColumn(`col${columns.length + 1}`)])}
        >
          <Plus /> Add Column
        </Button>
      )}
    </section>
  )
}
