/*
 * Shows the newest plot sent to this window, or a hint until one arrives.
 */
import { useLayoutEffect, useState } from 'react'

/** The whole page of the plot pop-out window. */
export function PlotPopoutView() {
  const [plot, setPlot] = useState<string | null>(null)
  // What `onUpdate` returns becomes the effect's cleanup, and the empty list subscribes once per
  // mount.
  useLayoutEffect(() => desktopBridge.plot.onUpdate(setPlot), [])

  return (
    <div className="flex h-full items-center justify-center bg-[#0f1117]">
      {plot ? (
        <img src={plot} alt="Plot" className="max-h-full max-w-full" />
      ) : (
        <p className="text-muted">No plot yet. Run a plot command in the console.</p>
      )}
    </div>
  )
}
