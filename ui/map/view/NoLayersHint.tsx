import { Layers } from 'lucide-react'
import { Button } from '@/core/components/Button'
import { EmptyState } from '@/core/components/Panel'
import { useSpatialStore } from '@/layers/spatial-store'

/** Over an empty map, which without a network would be nothing at all. The map stays within reach beneath it. */
export function NoLayersHint() {
  const addFeatures = () => useSpatialStore.getState().setAddFeaturesDialogOpen(true)
  return (
    <div data-export-hide className="floating pointer-events-none absolute inset-x-12 top-3 mx-auto max-w-60 font-sans">
      <EmptyState icon={Layers} title="No layers yet" hint="Put the session's sf objects and rasters on the map.">
        <Button variant="outline" size="sm" className="pointer-events-auto" onClick={addFeatures}>
          Choose objects…
        </Button>
      </EmptyState>
    </div>
  )
}
