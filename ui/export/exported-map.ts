import type { MapLibreMap } from 'maplibre-gl'
import type { RefObject } from 'react'

export type Renderer = {
  getMap(): MapLibreMap | undefined
  /** Whether layers wait for features that the renderer knows nothing of yet. */
  isFetching(): boolean
}

/** What the spatial editor hands to its exports. */
export type ExportedMap = { mapContainerRef: RefObject<HTMLElement | null>; renderer: Renderer }

/** An export dialog keeps its entries while it is closed. */
export type ExportDialogProps = ExportedMap & { open: boolean; onClose(): void }
