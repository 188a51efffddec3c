import { useEffect, useRef, useState } from 'react'
import { rClient } from '@/core/r/client'
import type { ChartState } from './model'

const PAUSE_MS = 600

export type Preview = { image?: string; error?: string; isBusy?: boolean }

/** R's picture of `code`, asked for once the changes of `chart` pause. Only the newest request's reply counts. */
export function usePreview(chart: ChartState, code: string): Preview {
  const [preview, setPreview] = useState<Preview>({})
  const newest = useRef(0)

  // Any change of the chart tries again after a failure, also one that leaves the code alone.
  useEffect(() => {
    if (code === '') {
      newest.current++
      setPreview({})
      return
    }
    const timer = setTimeout(async () => {
      const request = ++newest.current
      setPreview(({ image }) => ({ image, isBusy: true }))
      const reply = await rClient.renderPlotPreview(code)
      if (request !== newest.current) return
      if (reply.success && reply.data) setPreview({ image: reply.data })
      else setPreview({ error: (!reply.success && reply.error) || 'Unknown error' })
    }, PAUSE_MS)
    return () => clearTimeout(timer)
  }, [chart, code])

  return preview
}
