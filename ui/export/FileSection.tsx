/*
 * Edits the settings of an output file and starts its rendering. It holds no settings itself: each
 * entry goes up as a whole new `FileSettings`, passed through a helper where one field affects
 * others. The button first settles the target path, then hands path, size and resolution to
 * `onRender`.
 */
import { Button } from '@/core/components/Button'
import { Field, Input } from '@/core/components/fields'
import { useExportTarget } from '@/core/components/use-export-target'
import type { Bound } from '@/core/controls/bind'
import { BrowseButton, DpiChoice, FormatChoice, SizeInputs } from '@/core/controls/export-controls'
import { Section } from '@/core/controls/Section'
import { errorMessage } from '@/core/r/errors'
import type { MapExportOptions } from './code/params'
import { type FileSettings, renderedName, withFormat, withSide, withUnits } from './code-settings'

type FileSectionProps = Bound<FileSettings> & {
  onRender(options: MapExportOptions): void
  /**
   * Gets failures in choosing the target. `onRender` isn't awaited, so a failed rendering has to
   * be reported by whoever supplies it.
   */
  onFailure(message: string): void
}

/** Has R render the map to a file. */
export function FileSection({ value: file, onChange, onRender, onFailure }: FileSectionProps) {
  const { format, width, height, units, dpi, customDpi, fileName, directory } = file
  const { chooseTarget, replaceQuestion } = useExportTarget()
  // For fields that stand alone. Format, units and sides go through their helpers, since a new
  // format also renames the file and new units convert both lengths.
  const change = (fields: Partial<FileSettings>) => onChange({ ...file, ...fields })
  const side = (name: 'width' | 'height') => ({
    value: file[name],
    // In pixels `withSide` drops the fraction, and what isn't above zero becomes 1: 640.7 is
    // stored as 640, and 0 as 1.
    onChange: (typed: number) => onChange(withSide(file, name, typed)),
  })

  async function handleRenderSave() {
    try {
      // The name gets an ending if it has none of three or four letters: "Figure 1.2" as a PNG
      // becomes "Figure 1.2.png".
      const path = await chooseTarget(directory, renderedName(file))
      // Null means that no target was settled, so nothing is rendered and no error is shown.
      if (path !== null) onRender({ path, width, height, units, dpi })
    } catch (failure) {
      onFailure(errorMessage(failure))
    }
  }

  return (
    <div className="flex-none border-t [--label-width:4rem]">
      <Section title="Export to File">
        <Field label="Format" group>
          <FormatChoice value={format} onChange={(chosen) => onChange(withFormat(file, chosen))} />
        </Field>
        <Field label="Size" group>
          <SizeInputs
            width={side('width')}
            height={side('height')}
            unit={{ value: units, onChange: (chosen) => onChange(withUnits(file, chosen)) }}
          />
        </Field>
        <Field label="DPI" group>
          <DpiChoice value={{ dpi, customDpi }} onChange={change} />
        </Field>
        <Field label="File">
          <Input value={fileName} onChange={({ target }) => change({ fileName: target.value })} />
        </Field>
        <Field label="Directory" group>
          <Input
            aria-label="Directory"
            placeholder="/home/user/..."
            value={directory}
            onChange={({ target }) => change({ directory: target.value })}
          />
          <BrowseButton onChosen={(folder) => change({ directory: folder })} />
        </Field>
        <Button size="sm" className="self-end" disabled={fileName.trim() === ''} onClick={handleRenderSave}>
          Render & Save
        </Button>
      </Section>
      {replaceQuestion}
    </div>
  )
}
