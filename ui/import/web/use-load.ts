import { useState } from 'react'
import { rClient } from '@/core/r/client'
import { GLOBAL_ENV } from '@/core/r/code'
import { errorMessage } from '@/core/r/errors'
import type { Bbox } from '@/core/r/protocol'
import { consoleError } from '@/core/r/run'
import { useSessionStore } from '@/core/stores/session'
import { useSpatialStore } from '@/layers/spatial-store'
import { addObjectLayer } from '@/map/add-layers'
import { type ImportCode, openResult, runImport } from '../run-import'
import { useIsOpen } from '../use-close'
import type { CapacityProbe } from './contract'
import { amountCode, type ImportPlan, importCode, isLarge, resultName, yieldsRaster } from './import-plan'
import { useRequest } from './use-request'

async function rasterBounds(name: string): Promise<Bbox | null> {
  const info = await rClient.rasterInfo(name, GLOBAL_ENV)
  if (!info.success) throw new Error(info.error)
  return info.extent4326
}

/** The import has succeeded by now, whatever the map says. */
async function showRaster(name: string): Promise<void> {
  try {
    const { layers, ensureOpen, fitMapToBbox } = useSpatialStore.getState()
    // The layer of an earlier import under this name follows its variable.
    const isShown = layers.some((layer) => layer.raster && layer.name === name && layer.envName === GLOBAL_ENV)
    const bounds = await (isShown
      ? rasterBounds(name)
      : addObjectLayer({ name, envName: GLOBAL_ENV, class: 'SpatRaster' }))
    ensureOpen()
    if (bounds) fitMapToBbox(bounds)
  } catch (failure) {
    const text = `${name} imported, but could not be added to the map: ${errorMessage(failure)}`
    useSessionStore.getState().addConsoleEntry('info', `${text} Add it from the Spatial Editor once ready.`)
  }
}

/** The way from Load to the opened result, with the question of how much in between. */
export function useLoad(onDone: () => void) {
  const probing = useRequest<CapacityProbe | undefined>()
  const [asking, setAsking] = useState<{ plan: ImportPlan; probe: CapacityProbe } | null>(null)
  const [isLoading, setLoading] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isOpen = useIsOpen()

  async function run(plan: ImportPlan, code: ImportCode) {
    setLoading(true)
    const failure = await runImport(code)
    if (failure === null) {
      const name = resultName(plan)
      if (!yieldsRaster(plan)) openResult({ name, isSpatial: plan.metadata.spatial })
      else if (plan.addToMap) await showRaster(name)
      if (isOpen()) onDone()
    } else if (!isOpen()) {
      consoleError(failure)
    }
    setError(failure)
    setLoading(false)
  }

  async function load(plan: ImportPlan) {
    const { provider, sel, query, ctx } = plan
    setError(null)
    if (provider.probeCapacity && isLarge(plan)) {
      const outcome = await probing.run(async () => provider.probeCapacity?.(sel, query, ctx))
      // The user has left meanwhile. A failed probe, on the other hand, stops nothing.
      if (!outcome) return
      if (outcome.value?.prompt) return setAsking({ plan, probe: outcome.value })
    }
    await run(plan, importCode(plan))
  }

  return {
    load,
    error,
    busy: probing.loading ? 'Checking layer…' : isLoading ? 'Loading…' : null,
    /** What the capacity dialog needs, while it is to be shown. */
    question: asking && {
      probe: asking.probe,
      rowLimit: asking.plan.query.limit,
      onCancel: () => setAsking(null),
      onChoose(amount: number) {
        setAsking(null)
        void run(asking.plan, amountCode(asking.plan, asking.probe, amount))
      },
    },
    /** For another resource: a probe that is under way leads to no import. */
    reset() {
      probing.clear()
      setError(null)
    },
  }
}
