/*
 * Shows a form for format, size, resolution, margins and target, and on submit writes the map's
 * current view to a file. The state lives in the component outside the modal, so entries outlast a
 * closing, while the size is read from the map container again at each opening. Saving first
 * settles the target path, then turns the size into pixels, captures the container and writes the
 * result. Success closes the dialog and raises a toast; failure keeps it open with a message.
 */
import { useLayoutEffect, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ErrorLine, Field, Input } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { useExportTarget } from '@/core/components/use-export-target'
import { BrowseButton, DpiChoice, FormatChoice } from '@/core/controls/export-controls'
import { Section } from '@/core/controls/Section'
import { typedDpi } from '@/core/export-units'
import { errorMessage } from '@/core/r/errors'
import type { PlotFormat } from '@/core/r/protocol'
import { sidesOf } from '../aspect-ratio'
import type { ExportDialogProps } from '../exported-map'
import { captureMapContainer, dataUriToBase64 } from './capture'
import { ExportWarningToast } from './ExportWarningToast'
import { DimensionFields, effectiveMargin, MarginFields, NO_MARGINS } from './fields'
import { INITIAL_SIZE, toPx, withExtension, withSides } from './size'

/** Saves the map's view as a picture. Only the size is taken anew at each opening. */
export function ExportImgDialog({ open, onClose, mapContainerRef, renderer }: ExportDialogProps) {
  const [format, setFormat] = useState<PlotFormat>('png')
  const [size, setSize] = useState(INITIAL_SIZE)
  const [resolution, setResolution] = useState({ dpi: 96, customDpi: '' })
  const [margins, setMargins] = useState(NO_MARGINS)
  const [fileName, setFileName] = useState('spatial-export.png')
  const [directory, setDirectory] = useState('')
  const [isExporting, setExporting] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [showToast, setShowToast] = useState(false)
  const { chooseTarget, replaceQuestion } = useExportTarget()
  // A custom value wins whenever `typedDpi` can make a number of it; otherwise the chosen preset
  // counts. The size fields and `save` both use this result.
  const dpi = typedDpi(resolution.customDpi) ?? resolution.dpi

  // A layout effect runs before the browser paints, so the dialog doesn't flash the size of its
  // last opening. If the container yields no sides, the last size stays.
  useLayoutEffect(() => {
    const sides = open && sidesOf(mapContainerRef.current)
    if (sides) setSize((last) => withSides(last, ...sides, 'px'))
  }, [open, mapContainerRef])

  async function save() {
    const container = mapContainerRef.current
    // Both checks return before `isExporting` is set, so they leave the buttons as they were.
    if (!directory) return setError('Please select an export directory.')
    if (!container) return setError('Map container not available.')
    setError(null)
    setShowToast(false)
    setExporting(true)
    try {
      const path = await chooseTarget(directory, fileName)
      // A null path ends the export without a message. The dialog stays open, and the `finally`
      // block still runs and frees the buttons.
      if (path === null) return
      // Pixels are worked out only now, so a resolution changed after the size was entered still
      // counts.
      const [widthPx, heightPx] = [toPx(size.width, size.unit, dpi), toPx(size.height, size.unit, dpi)]
      const options = { widthPx, heightPx, dpi, format, marginPx: effectiveMargin(margins) }
      // The capture is awaited before the write begins, so a failed capture writes nothing. An
      // error from either step ends in the `catch` below.
      await desktopBridge.file.writeBinary(
        path,
        dataUriToBase64(await captureMapContainer(container, renderer, options)),
      )
      onClose()
      // The toast is rendered beside the modal, not in it, and so can appear once the dialog has
      // closed. The next export hides it at its start.
      setShowToast(true)
    } catch (failure) {
      setError(`Export failed: ${errorMessage(failure)}`)
    } finally {
      setExporting(false)
    }
  }

  function chooseFormat(chosen: PlotFormat) {
    setFormat(chosen)
    // Choosing the current format again leaves a name typed by hand alone; only a real change
    // swaps the extension.
    if (chosen !== format) setFileName(withExtension(fileName, chosen))
  }

  // While an export runs, both buttons are disabled, which keeps a second one from being started
  // here. Export also waits for a directory, which only the browse button can fill in, as its
  // input is read-only.
  const footer = (
    <>
      <ErrorLine className="flex-1">{error}</ErrorLine>
      <CancelButton disabled={isExporting} onClick={onClose} />
      <Button type="submit" size="sm" disabled={isExporting || !directory}>
        {isExporting ? 'Exporting…' : 'Export'}
      </Button>
    </>
  )
  return (
    <>
      <Modal
        open={open}
        title="Export to Image"
        className="w-125"
        bodyClassName="divide-y p-0"
        {...{ onClose, footer }}
        onSubmit={save}
      >
        <Section title="Format">
          <FormatChoice value={format} onChange={chooseFormat} />
        </Section>
        <Section title="Dimensions">
          <DimensionFields value={size} onChange={setSize} dpi={dpi} />
        </Section>
        <Section title="Resolution (DPI)">
          <DpiChoice max={2400} keepsPreset value={resolution} onChange={setResolution} />
        </Section>
        <Section title="Margins (px)">
          <MarginFields value={margins} onChange={setMargins} />
        </Section>
        <Section title="Output">
          <Field label="File name">
            <Input className="font-mono" value={fileName} onChange={({ target }) => setFileName(target.value)} />
          </Field>
          <Field label="Directory" group>
            <Input
              readOnly
              aria-label="Directory"
              placeholder="Select a directory..."
              title={directory}
              value={directory}
            />
            <BrowseButton onChosen={setDirectory} />
          </Field>
        </Section>
        {replaceQuestion}
      </Modal>
      {showToast && <ExportWarningToast onDismiss={() => setShowToast(false)} />}
    </>
  )
}
