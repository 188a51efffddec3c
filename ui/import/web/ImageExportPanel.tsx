/*
 * Sets the extent, size and time of an image export and shows what it will cost. The choice
 * belongs to the parent: an edit sends up a complete new one, and the estimate is worked out again
 * on the next render from the box, the size and the service's info. The map view comes from the
 * spatial store, so moving the map can change the estimate as well.
 */
import { Field, Input, Select } from '@/core/components/fields'
import { ButtonGroup } from '@/core/controls/ButtonGroup'
import { NumberField } from '@/core/controls/NumberField'
import { useSpatialStore } from '@/layers/spatial-store'
import type { ImageExportInfo } from './contract'
import {
  estimateImageExport,
  exportBox,
  fmtMb,
  fmtRes,
  IMAGE_SIZE_CHOICES,
  type ImageChoice,
  type ImageEstimate,
  MIN_IMAGE_SIZE,
  typedImageSize,
} from './image-export'

/** More requests than this take minutes. */
const MANY_REQUESTS = 9

type Props = { info: ImageExportInfo; choice: ImageChoice; onChange(choice: ImageChoice): void }

/**
 * Without a map view the extent shows as full, but `choice.extent` is left as it was, so a choice
 * of the view is back as soon as there is one. A custom size joins the options of the size list,
 * which would otherwise have none to show for it; the Set keeps a standard size from appearing
 * twice.
 */
export function ImageExportPanel({ info, choice, onChange }: Props) {
  const view = useSpatialStore((state) => state.viewBbox)
  // Empty when there is no extent to measure; the status line then says that the full one will be
  // used.
  const estimate = estimateImageExport(exportBox(info, choice, view), choice.size, info)
  // `onChange` takes a whole choice, so the fields that didn't change are carried along.
  const change = (changed: Partial<ImageChoice>) => onChange({ ...choice, ...changed })
  return (
    <section aria-label="Image export" className="grid gap-3 rounded-md border p-3">
      <Field label="Extent" stacked group>
        <ButtonGroup
          value={view ? choice.extent : 'full'}
          onChange={(extent) => change({ extent })}
          options={[
            {
              value: 'view',
              label: 'Current map view',
              disabled: !view,
              title: view ? undefined : 'Open the Spatial Editor to use the map view',
            },
            { value: 'full', label: 'Full service extent' },
          ]}
        />
      </Field>
      <div className="grid grid-cols-2 gap-1">
        <Field label="Resolution (long side)" stacked>
          <Select value={choice.size} onChange={({ target }) => change({ size: Number(target.value) })}>
            {[...new Set([...IMAGE_SIZE_CHOICES, choice.size])].map((size) => (
              <option key={size} value={size}>
                {size.toLocaleString()} px
              </option>
            ))}
          </Select>
        </Field>
        <NumberField
          label="Custom px"
          stacked
          min={MIN_IMAGE_SIZE}
          step={512}
          value={choice.size}
          onChange={(typed) => change({ size: typedImageSize(typed) })}
        />
      </div>
      {info.time && (
        <div className="grid gap-1">
          <Field label="Time (ISO)" stacked>
            <Input
              className="font-mono"
              placeholder={info.time.default ?? 'latest'}
              value={choice.time}
              onChange={({ target }) => change({ time: target.value })}
            />
          </Field>
          {info.time.extent && <p className="select-text text-2xs text-muted">Available: {info.time.extent}</p>}
        </div>
      )}
      <div role="status" className="grid gap-0.5 text-muted text-xs tabular-nums">
        {estimate ? (
          <Estimate info={info} estimate={estimate} />
        ) : (
          'No extent available for an estimate — the code will use the full service extent.'
        )}
      </div>
    </section>
  )
}

/**
 * For 4096 × 2048 px with 3 bands in 1 chunk this reads "3 bands" and "1 server request"; the
 * plural falls away at exactly 1. Pixel type and ground resolution are left out where unknown. The
 * warning begins above MANY_REQUESTS: 9 requests pass without it, 10 show it.
 */
function Estimate({ info: { bandCount, pixelType }, estimate }: { info: ImageExportInfo; estimate: ImageEstimate }) {
  const { pxW, pxH, chunks, megabytes, metersPerPx } = estimate
  return (
    <>
      <p>
        ≈ {pxW.toLocaleString()} × {pxH.toLocaleString()} px · {bandCount} band{bandCount !== 1 && 's'}
        {pixelType && ` (${pixelType})`}
        {metersPerPx !== undefined && ` · ${fmtRes(metersPerPx)}`}
      </p>
      <p>
        Estimated size <b className="font-semibold text-fg">≈ {fmtMb(megabytes)}</b> uncompressed · {chunks} server
        request{chunks !== 1 && 's'}
        {chunks > MANY_REQUESTS && <span className="text-warning"> — large export; expect several minutes</span>}
      </p>
    </>
  )
}
