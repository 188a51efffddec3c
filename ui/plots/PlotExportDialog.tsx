/*
 * Draws a preview of R's plot at the chosen size and writes the plot to a file on submit. The size
 * fields feed `pixelSize`, and its result goes to both the delayed preview request and the final
 * export. Preview and export share one `error`, so each clears what the other left when it starts.
 * Saving runs in a fixed order: R draws, the target path is settled, the data is written, the
 * dialog closes.
 */
import { useEffect, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { EmptyState } from '@/core/components/Panel'
import { useExportTarget } from '@/core/components/use-export-target'
import { BrowseButton, FormatChoice } from '@/core/controls/export-controls'
import { rClient } from '@/core/r/client'
import { errorMessage } from '@/core/r/errors'
import type { PlotExportOptions, PlotFormat } from '@/core/r/protocol'
import { INITIAL_SIZE, pixelSize, withExtension } from './export-size'
import { SizeFields } from './SizeFields'

const PREVIEW_DELAY_MS = 500

type PixelSize = Omit<PlotExportOptions, 'format'>

/** The plot as R draws it at this size, asked for once the size has rested. */
function usePreview(open: boolean, { widthPx, heightPx, dpi }: PixelSize, setError: (error: string | null) => void) {
  // Kept while a new size is drawn and after a failed try, so the last good picture stays on
  // screen.
  const [image, setImage] = useState<string | null>(null)
  const [rendering, setRendering] = useState(false)

  // Depends on the three numbers and not on the object that holds them, so a render with equal
  // numbers doesn't restart the wait. The format is no dependency, since the preview is a PNG
  // whatever gets saved.
  useEffect(() => {
    if (!open) return
    let wanted = true
    // Each change restarts the wait: going from 800 to 801 to 802 within 500 ms asks R once, for
    // 802.
    const timer = setTimeout(async () => {
      setRendering(true)
      setError(null)
      // A rejected call becomes null and so ends in the same branch as a failed reply, with the
      // general message.
      const reply = await rClient.exportPlot({ format: 'png', widthPx, heightPx, dpi }).catch(() => null)
      // Clearing the timer can't recall a request already sent, so a late reply for an older size
      // is dropped here; otherwise it could replace a newer picture.
      if (!wanted) return
      if (reply?.success) setImage(`data:image/png;base64,${reply.data}`)
      else setError(reply?.error || 'Failed to render preview')
      setRendering(false)
    }, PREVIEW_DELAY_MS)
    return () => {
      wanted = false
      clearTimeout(timer)
      // A dropped run never reaches its own `setRendering(false)`, so the cleanup does it.
      setRendering(false)
    }
  }, [open, widthPx, heightPx, dpi, setError])

  return { image, rendering }
}

/** Saves R's most recent plot. Its values last from one opening to the next. */
export function PlotExportDialog({ open, onOpenChange }: { open: boolean; onOpenChange(open: boolean): void }) {
  const [format, setFormat] = useState<PlotFormat>('png')
  const [size, setSize] = useState(INITIAL_SIZE)
  const [fileName, setFileName] = useState('plot.png')
  const [directory, setDirectory] = useState('')
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const pixels = pixelSize(size)
  const preview = usePreview(open, pixels, setError)
  const { chooseTarget, replaceQuestion } = useExportTarget()

  async function save() {
    setSaving(true)
    setError(null)
    try {
      const reply = await rClient.exportPlot({ format, ...pixels })
      if (!reply.success) throw new Error(reply.error || 'Export failed')
      const path = await chooseTarget(directory, fileName)
      // No target was settled: the dialog stays open without an error, and `finally` frees the
      // button again.
      if (path === null) return
      await desktopBridge.file.writeBinary(path, reply.data)
      onOpenChange(false)
    } catch (failure) {
      setError(errorMessage(failure))
    } finally {
      setSaving(false)
    }
  }

  function chooseFormat(chosen: PlotFormat) {
    setFormat(chosen)
    setFileName(withExtension(fileName, chosen))
  }

  const footer = (
    <>
      <span className="mr-auto flex-none text-muted text-xs tabular-nums">
        {pixels.widthPx} × {pixels.heightPx} px · {pixels.dpi} dpi
      </span>
      <ErrorLine className="truncate" title={error ?? undefined}>
        {error}
      </ErrorLine>
      <CancelButton onClick={() => onOpenChange(false)} />
      <Button type="submit" size="sm" disabled={saving || fileName.trim() === ''}>
        {saving ? 'Saving…' : 'Export'}
      </Button>
    </>
  )

  return (
    <Modal
      open={open}
      onClose={() => onOpenChange(false)}
      onSubmit={save}
      title="Export Plot"
      className="w-216"
      bodyClassName="flex p-0"
      footer={footer}
    >
      <div className="grid w-84 flex-none content-start gap-3 overflow-y-auto border-r p-4">
        <Field label="Format" stacked group>
          <FormatChoice value={format} onChange={chooseFormat} />
        </Field>
        <SizeFields size={size} onChange={setSize} />
        <hr className="-mx-4" />
        <Field label="File Name" stacked>
          <Input value={fileName} onChange={(event) => setFileName(event.target.value)} />
        </Field>
        <Field label="Directory" stacked>
          <Input placeholder="Working dir" value={directory} onChange={(event) => setDirectory(event.target.value)} />
          <BrowseButton onChosen={setDirectory} />
        </Field>
      </div>
      <Preview {...preview} error={error} />
      {replaceQuestion}
    </Modal>
  )
}

/**
 * An image wins over an error here: after a failed redraw the old picture stays and only the
 * footer tells the failure.
 */
function Preview({ image, rendering, error }: { image: string | null; rendering: boolean; error: string | null }) {
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-2 bg-canvas p-4">
      <p className="flex justify-between text-muted">
        Preview {rendering && <span className="animate-appear">Rendering…</span>}
      </p>
      {image ? (
        <div className="relative flex-1">
          <img
            src={image}
            alt="Plot preview"
            className="absolute inset-0 m-auto max-h-full max-w-full rounded border"
          />
        </div>
      ) : (
        <EmptyState tone={error ? 'error' : 'quiet'} title={error ?? 'Loading preview…'} />
      )}
    </div>
  )
}
