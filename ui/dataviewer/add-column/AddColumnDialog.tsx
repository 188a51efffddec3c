/*
 * Asks how to add a column to a table or a matrix, or how to convert a vector, in a dialog that
 * differs by `mode`. The three variants keep their own choices and share one frame, which handles
 * running, errors and closing. Confirming calls the variant's `run`, which passes the result to
 * the owner's `onConfirm` and waits for it. The dialog closes when that promise resolves; when it
 * rejects, the dialog stays open with the message.
 */
import { type ReactNode, useState } from 'react'
import { PLAIN_TYPES, type PlainType } from '@/core/column-types'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { RadioGroup } from '@/core/components/RadioGroup'
import { Spinner } from '@/core/components/Spinner'
import { errorMessage } from '@/core/r/errors'
import { useSpatialSettingsStore } from '@/core/stores/spatial-settings'
import {
  CONVERT_TARGETS,
  type ConvertTarget,
  emptyColumnForm,
  matrixColumnCode,
  type NewColumn,
  newColumn,
  vectorConversion,
} from '@/core/tables/add-column-code'
import type { TableShape } from '@/core/tables/table-shape'
import { ColumnFields } from './ColumnFields'

type Closable = { onClose(): void }
/**
 * A table's owner receives a column description, while the owners of a matrix or a vector receive
 * R code.
 */
type TableProps = Closable & { table: TableShape; onConfirm(column: NewColumn): Promise<void> }
type MatrixProps = Closable & { path: string; type: string; onConfirm(code: string): Promise<void> }
type VectorProps = Closable & { path: string; onConfirm(code: string, newClass: string): Promise<void> }

/**
 * `mode` decides which other props are required, and testing it lets TypeScript narrow the props
 * for the variant.
 */
type Props =
  ({ mode: 'dataframe' } & TableProps) | ({ mode: 'matrix' } & MatrixProps) | ({ mode: 'vector' } & VectorProps)

/** Builds the code and hands it to its owner, who runs it. It exists only while it is open, so it always opens fresh. */
export function AddColumnDialog(props: Props) {
  if (props.mode === 'dataframe') return <TableDialog {...props} />
  return props.mode === 'matrix' ? <MatrixDialog {...props} /> : <VectorDialog {...props} />
}

function TableDialog({ table, onConfirm, onClose }: TableProps) {
  // The default CRS is read once, when the dialog opens. A later change of the setting leaves the
  // open form as it is.
  const [form, setForm] = useState(() => emptyColumnForm(useSpatialSettingsStore.getState().defaultCrs))
  // `newColumn` is called inside `run`, so an error it throws appears in the dialog like one from
  // the owner.
  return (
    <Frame title="Add Column" action="Add Column" run={() => onConfirm(newColumn(table, form))} onClose={onClose}>
      <ColumnFields table={table} form={form} onChange={(change) => setForm({ ...form, ...change })} />
    </Frame>
  )
}

function MatrixDialog({ path, type, onConfirm, onClose }: MatrixProps) {
  // Of the three, integer NAs do the least to a logical or a complex matrix.
  const own = type === 'double' ? 'numeric' : (PLAIN_TYPES.find((plain) => plain === type) ?? 'integer')
  // This is just the starting choice. R's "double" is offered as 'numeric', a type that is in the
  // list stays itself, and others such as "complex" start at 'integer'.
  const [colType, setColType] = useState<PlainType>(own)
  return (
    <Frame
      title="Add Column"
      action="Add Column"
      run={() => onConfirm(matrixColumnCode(path, colType))}
      onClose={onClose}
    >
      <p className="text-soft">
        A new column of NAs will be appended. If the matrix type doesn't match, R will coerce automatically.
      </p>
      <RadioGroup autoFocus label="Column type" groups={[PLAIN_TYPES]} value={colType} onChange={setColType} />
    </Frame>
  )
}

function VectorDialog({ path, onConfirm, onClose }: VectorProps) {
  const [target, setTarget] = useState<ConvertTarget>('data.frame')
  // Derived anew from the target on each render, so the code and the class reported with it belong
  // together.
  const { code, newClass } = vectorConversion(path, target)
  return (
    <Frame title="Convert Vector" action="Convert" run={() => onConfirm(code, newClass)} onClose={onClose}>
      <p className="text-soft">
        Vectors don't have columns. To add columns, convert this vector to another structure first.
      </p>
      <RadioGroup
        autoFocus
        vertical
        label="Convert to"
        groups={[CONVERT_TARGETS]}
        value={target}
        onChange={setTarget}
      />
    </Frame>
  )
}

type FrameProps = Closable & { title: string; action: string; run(): Promise<void>; children: ReactNode }

/**
 * `run` must reject on failure: a promise that resolves closes the dialog, whatever happened in R.
 */
function Frame({ title, action, run, onClose, children }: FrameProps) {
  const [running, setRunning] = useState(false)
  const [error, setError] = useState<string | null>(null)

  async function handleConfirm() {
    // The form can be submitted by other means than the button, so disabling that is not enough to
    // keep the code from running twice.
    if (running) return
    // The message of an earlier attempt goes away before the new one starts.
    setError(null)
    setRunning(true)
    try {
      await run()
      // Reached only if `run` succeeded. After a failure the entries stay in place for another
      // try.
      onClose()
    } catch (failure) {
      setError(errorMessage(failure))
    }
    // After a failure this makes the button usable again.
    setRunning(false)
  }

  // The button has no click handler: as a submit button it triggers the modal's `onSubmit`. Cancel
  // stays enabled during a run, but closing the dialog doesn't stop code that was already sent.
  const footer = (
    <>
      <CancelButton onClick={onClose} />
      <Button type="submit" size="sm" disabled={running}>
        {running && <Spinner className="size-3.5 text-current" />}
        {running ? 'Running...' : action}
      </Button>
    </>
  )
  return (
    <Modal
      title={title}
      className="w-105"
      bodyClassName="grid gap-3.5"
      footer={footer}
      onSubmit={handleConfirm}
      onClose={onClose}
    >
      {children}
      <ErrorLine>{error}</ErrorLine>
    </Modal>
  )
}
