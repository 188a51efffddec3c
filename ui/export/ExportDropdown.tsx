/*
 * Offers the exports in a menu and keeps each dialog mounted once it has been chosen, with at most
 * one of them open. A choice sets the open kind and, the first time, adds it to the loaded ones,
 * which starts the import of its code. Closing only turns `open` off, so a dialog finds its own
 * state again next time.
 */
import { ChartColumn, ChevronDown, Download, ImageIcon, MapIcon } from 'lucide-react'
import { lazy, Suspense, useState } from 'react'
import { Button } from '@/core/components/Button'
import { DropdownMenu, MenuItem } from '@/core/components/DropdownMenu'
import type { ExportedMap } from './exported-map'

/**
 * `lazy` expects a module with a default export, so the named one is wrapped as such.
 */
const ExportImgDialog = lazy(async () => ({ default: (await import('./image/ExportImgDialog')).ExportImgDialog }))
const ExportCodeDialog = lazy(async () => ({ default: (await import('./ExportCodeDialog')).ExportCodeDialog }))

const EXPORTS = [
  { kind: 'image', label: 'Export to IMG', icon: ImageIcon },
  { kind: 'tmap', label: 'Export to Tmap', icon: MapIcon },
  { kind: 'ggplot', label: 'Export to ggplot', icon: ChartColumn },
] as const

type Kind = (typeof EXPORTS)[number]['kind']

/** The menu of the three exports. A dialog is loaded when it is first chosen, and stays from then on. */
export function ExportDropdown(exported: ExportedMap) {
  const [shown, setShown] = useState<Kind | null>(null)
  // Tmap and ggplot share a component but are separate entries here, so each keeps settings of its
  // own.
  const [loaded, setLoaded] = useState<Kind[]>([])

  function choose(kind: Kind) {
    setShown(kind)
    // Entries stay unique, as each serves as a React key.
    if (!loaded.includes(kind)) setLoaded([...loaded, kind])
  }

  const trigger = (
    <Button
      variant="ghost"
      size="xs"
      title="Export"
      aria-label="Export"
      className="group gap-1 aria-expanded:bg-press aria-expanded:text-fg"
    >
      <Download />
      <span className="@max-xl:hidden">Export</span>
      <ChevronDown className="@max-xl:hidden transition-transform group-aria-expanded:rotate-180" />
    </Button>
  )
  return (
    <>
      <DropdownMenu trigger={trigger}>
        {EXPORTS.map(({ kind, label, icon }) => (
          <MenuItem key={kind} icon={icon} onSelect={() => choose(kind)}>
            {label}
          </MenuItem>
        ))}
      </DropdownMenu>
      {loaded.map((kind) => {
        // An image export that ends after its dialog was closed must not close another.
        const props = {
          ...exported,
          open: shown === kind,
          onClose: () => setShown((now) => (now === kind ? null : now)),
        }
        // Each dialog has its own boundary, so loading one doesn't hide those already there.
        // Nothing is shown until its code has arrived.
        return (
          <Suspense key={kind}>
            {kind === 'image' ? <ExportImgDialog {...props} /> : <ExportCodeDialog mode={kind} {...props} />}
          </Suspense>
        )
      })}
    </>
  )
}
