/*
 * Lays out the load dialog: the file, the variable name and the format on top, then the settings
 * of that format, the column preview and the footer. State and actions come from useLoadForm; the
 * components here only show the form and call back. Picking a file or a format resets the preview,
 * previewing fills form.columns, which brings up the column list, and loading closes the dialog
 * when it succeeds.
 */
import { FolderOpen, RefreshCw, TableProperties } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { cn } from '@/core/components/cn'
import { FIELD_SURFACE, Field, Select } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { Spinner } from '@/core/components/Spinner'
import { Section } from '@/core/controls/Section'
import { basename } from '@/core/paths'
import { LoadFooter } from '../LoadFooter'
import { VarNameField } from '../VarNameField'
import { Badge, ColumnList } from './ColumnList'
import { FormatSettings } from './FormatSettings'
import { FORMATS, isLoadFormat, LOAD_FORMATS } from './formats'
import { type LoadForm, useLoadForm } from './use-load-form'

type LoadDataProps = { initialFilePath?: string | null; onClose(): void }

export default function LoadData({ initialFilePath, onClose }: LoadDataProps) {
  // The hook gets onClose as well, because it closes the dialog itself after a load. Cancel and
  // the modal call the same function directly.
  const { form, change, nameField, browse, chooseFormat, preview, load } = useLoadForm(initialFilePath, onClose)
  // Only the middle part scrolls, so the footer with its error stays in view; without min-h-0 that
  // part would not shrink below its content. Rasters get no preview, so their load runs without
  // columns. canLoad repeats the checks for a file and a name that load makes again.
  return (
    <Modal
      title="Load Data"
      onClose={onClose}
      className="top-[6vh] max-h-[88vh] w-168"
      bodyClassName="flex flex-col overflow-hidden p-0"
    >
      <div className="min-h-0 flex-1 divide-y overflow-y-auto">
        <Section>
          <FileField form={form} onBrowse={browse} />
          <div className="grid grid-cols-2 gap-3">
            <VarNameField
              ref={nameField}
              placeholder="e.g. my_data"
              value={form.varName}
              onChange={(varName) => change({ varName })}
            />
            <Field stacked label="Format">
              <Select
                value={form.format}
                onChange={({ target }) => isLoadFormat(target.value) && chooseFormat(target.value)}
              >
                {LOAD_FORMATS.map((format) => (
                  <option key={format} value={format}>
                    {FORMATS[format].label}
                  </option>
                ))}
              </Select>
            </Field>
          </div>
        </Section>
        <FormatSettings form={form} change={change} />
        {form.format !== 'raster' && (
          <Section>
            <PreviewButton form={form} onClick={preview} />
            {form.columns && <ColumnList columns={form.columns} newColumns={form.newColumns} change={change} />}
          </Section>
        )}
      </div>
      <LoadFooter
        loadsOnEnter
        error={form.error}
        canLoad={form.filePath !== null && form.varName.trim() !== ''}
        busy={form.loading ? 'Load' : null}
        onLoad={load}
        onCancel={onClose}
      />
    </Modal>
  )
}

/**
 * The path can't be edited here, only replaced through the button. The badge names the format now
 * selected, which may differ from the one the extension suggested.
 */
function FileField({ form: { filePath, format }, onBrowse }: { form: LoadForm; onBrowse(): void }) {
  return (
    <div className="flex flex-col gap-1">
      <Field stacked group label="File">
        <span className={cn(FIELD_SURFACE, 'pointer-events-none flex items-center gap-2 pr-1')}>
          <span className={cn('flex-1 truncate', !filePath && 'text-muted')}>
            {filePath ? basename(filePath) : 'No file selected'}
          </span>
          {filePath && <Badge>{FORMATS[format].label}</Badge>}
        </span>
        <Button variant="outline" size="sm" onClick={onBrowse}>
          <FolderOpen className="size-3.5" /> Browse...
        </Button>
      </Field>
      {filePath && <p className="wrap-anywhere select-text text-2xs text-muted">{filePath}</p>}
    </div>
  )
}

function PreviewButton({ form, onClick }: { form: LoadForm; onClick(): void }) {
  // The spinner is tested first because a refresh keeps the old columns while it runs; otherwise
  // the refresh icon would hide that work is going on.
  const Icon = form.previewing ? Spinner : form.columns ? RefreshCw : TableProperties
  return (
    <Button
      variant="outline"
      size="sm"
      className="self-start"
      disabled={form.filePath === null || form.previewing}
      onClick={onClick}
    >
      <Icon className="size-3.5" /> {form.columns ? 'Refresh Columns' : 'Preview Columns'}
    </Button>
  )
}
