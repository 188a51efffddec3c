/*
 * Lets the user pick spatial objects of the R session and add them to the map as layers. Each
 * opening mounts `OpenDialog`, which asks R for the objects, puts them in the store and shows them
 * as checkboxes. Submitting hands the checked ones to `addObjectLayers`, then either shows the
 * failure or closes and moves the map to the new layers. The flag for a running addition lives in
 * the outer component, which outlasts a closed dialog.
 */
import { useEffect, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { Checkbox, ErrorLine } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { Spinner } from '@/core/components/Spinner'
import { rClient } from '@/core/r/client'
import type { SpatialObjectInfo } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { useSpatialStore } from '@/layers/spatial-store'
import { addObjectLayers, isRasterObject } from './add-layers'

/**
 * The name alone isn't enough, since two environments can hold objects of the same name.
 */
const objectId = ({ envName, name }: SpatialObjectInfo) => `${envName}::${name}`

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`

/**
 * A raster with 2 bands and dims [100, 200] reads "2 bands · 100×200" after its environment. Parts
 * that are missing, such as an unknown CRS, are filtered out with their separator.
 */
function describe(object: SpatialObjectInfo): string {
  const content = isRasterObject(object)
    ? ['Raster', counted(object.nBands ?? 1, 'band'), object.dims?.join('×')]
    : [object.geometryType, counted(object.nFeatures ?? 0, 'feature')]
  return [object.envName, ...content, object.crs].filter(Boolean).join(' · ')
}

/** Lists the session's spatial objects into the store; gives what went wrong, if anything. */
async function listObjects(): Promise<string | null> {
  // A rejected call becomes null, which keeps a lost connection apart from a reply that reports no
  // success.
  const reply = await rClient.listSpatialObjects().catch(() => null)
  if (!reply) return 'Failed to connect to R server'
  if (!reply.success) return 'Failed to list spatial objects'
  useSpatialStore.getState().setAvailableObjects(reply.objects)
  return null
}

const close = () => useSpatialStore.getState().setAddFeaturesDialogOpen(false)

/** Mounted anew for each opening, so that it lists again and starts with nothing checked. */
function OpenDialog({ isAdding, setAdding }: { isAdding: boolean; setAdding(adding: boolean): void }) {
  const objects = useSpatialStore((spatial) => spatial.availableObjects)
  // Holds ids and not objects, because a new listing replaces the objects in the store.
  const [checked, setChecked] = useState<readonly string[]>([])
  // Starts true, so that the note about finding no objects can't appear before the first reply.
  const [isListing, setListing] = useState(true)
  const [error, setError] = useState<string | null>(null)
  // Follows the order of the list, not that of checking, and drops ids whose object is no longer
  // listed.
  const chosen = objects.filter((object) => checked.includes(objectId(object)))

  useEffect(() => {
    void listObjects()
      .then(setError)
      .then(() => setListing(false))
  }, [])

  async function add() {
    // Repeats the button's conditions, so that a submit which doesn't come from the button can't
    // start an empty or second addition.
    if (chosen.length === 0 || isAdding) return
    setAdding(true)
    setError(null)
    const { added, bounds, failure } = await addObjectLayers(chosen)
    setAdding(false)
    // Read again after the wait, because the user may have closed the dialog meanwhile.
    const { addFeaturesDialogOpen, fitMapToBbox } = useSpatialStore.getState()
    // Only a complete failure with the dialog open keeps it open for another try. If some objects
    // were added, it closes and the failure goes to the console.
    if (added === 0 && addFeaturesDialogOpen) return setError(failure)
    close()
    if (failure) consoleError(failure)
    if (bounds) fitMapToBbox(bounds)
  }

  const footer = (
    <>
      <CancelButton onClick={close} />
      <Button type="submit" size="sm" disabled={chosen.length === 0 || isAdding}>
        {isAdding && <Spinner className="size-3.5 text-current" />}
        {isAdding ? 'Loading...' : `Add${chosen.length > 0 ? ` (${chosen.length})` : ''}`}
      </Button>
    </>
  )
  return (
    <Modal
      title="Add Spatial Features"
      onClose={close}
      onSubmit={add}
      footer={footer}
      className="w-120"
      bodyClassName="p-2"
    >
      <ErrorLine className="p-2">{error}</ErrorLine>
      {isListing && (
        <p className="flex items-center justify-center gap-2 p-6 text-muted">
          <Spinner />
          Scanning environments...
        </p>
      )}
      {!isListing && !error && objects.length === 0 && (
        <p className="p-6 text-center text-muted">No spatial objects found. Load sf data in the R console first.</p>
      )}
      {!isListing &&
        objects.map((object) => {
          const id = objectId(object)
          return (
            <Checkbox
              key={id}
              checked={checked.includes(id)}
              onChange={(on) => setChecked(on ? [...checked, id] : checked.filter((other) => other !== id))}
              className="flex gap-3 rounded-md px-2 py-1.5 hover:bg-hover has-checked:bg-pick"
            >
              <span className="min-w-0">
                <span className="block truncate font-medium text-sm">{object.name}</span>
                <span className="block truncate text-2xs text-muted">{describe(object)}</span>
              </span>
            </Checkbox>
          )
        })}
    </Modal>
  )
}

export function AddFeaturesDialog() {
  const isOpen = useSpatialStore((spatial) => spatial.addFeaturesDialogOpen)
  // Adding goes on when the dialog is closed, and a second one must not overlap it.
  const [isAdding, setAdding] = useState(false)
  return isOpen && <OpenDialog isAdding={isAdding} setAdding={setAdding} />
}
