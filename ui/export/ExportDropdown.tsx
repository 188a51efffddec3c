import { Download } from 'lucide-react'
import { type RefObject, useState } from 'react'
import { IconButton } from '@/core/components/IconButton'
import { PlaceholderDialog } from '@/core/components/Placeholder'

export function ExportDropdown(_props: { mapContainerRef: RefObject<HTMLElement | null> }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <IconButton icon={Download} label="Export" onClick={() => setOpen(true)} />
      <PlaceholderDialog open={open} onClose={() => setOpen(false)} title="Map export">
        It will save the map as an image, or as tmap or ggplot2 code.
      </PlaceholderDialog>
    </>
  )
}
