/*
 * Shows a warning about image export in a corner of the window, drawn into the document's body so
 * that no ancestor's clipping or stacking affects it. It holds no visibility state: both the timer
 * and the button call `onDismiss`, and the parent must then stop rendering it.
 */
import { TriangleAlert, X } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from '@/core/components/IconButton'

const SHOWN_MS = 3000

export function ExportWarningToast({ onDismiss }: { onDismiss(): void }) {
  // Calls the `onDismiss` of the latest render, so the effect needs no dependency on it. With one,
  // a parent passing a new function on each render would restart the three seconds every time.
  const dismiss = useEffectEvent(onDismiss)
  useEffect(() => {
    const timer = setTimeout(dismiss, SHOWN_MS)
    // Unmounting early, as after a click on the button, cancels the timer, so the parent isn't
    // told a second time.
    return () => clearTimeout(timer)
  }, [])

  return createPortal(
    <div
      role="status"
      className="floating pointer-events-auto fixed right-4 bottom-4 z-70 flex w-88 animate-appear gap-2.5 border-warning/60 p-3 text-xs"
    >
      <TriangleAlert className="mt-px text-warning" />
      <div>
        <p className="font-semibold text-warning">Canvas export limitations</p>
        <p className="text-soft">
          The picture is made of pixels, even in a PDF. For vector output use Export to Tmap or Export to ggplot.
        </p>
      </div>
      <IconButton icon={X} label="Dismiss" className="-mt-1 -mr-1" onClick={onDismiss} />
    </div>,
    document.body,
  )
}
