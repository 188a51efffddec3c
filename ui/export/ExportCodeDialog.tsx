/*
 * Keeps the settings of a code export in an outer component that stays mounted, and mounts the
 * preview only while the dialog is open. The hook gathers layers, view, basemap and settings into
 * one set of parameters, from which the generator of the chosen dialect writes the shown script. A
 * run writes the script anew from the same parameters, after waiting for the layer facts and with
 * the file options, if there are any. Failures go to the dialog's error line and to the console.
 */
import { ChevronDown, Play } from 'lucide-react'
import { useLayoutEffect, useMemo, useState } from 'react'
import { Button } from '@/core/components/Button'
import { CodeBlock } from '@/core/components/CodeBlock'
import { CopyButton } from '@/core/components/CopyButton'
import { Checkbox, ErrorLine } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { rClient } from '@/core/r/client'
import { consoleError, settled } from '@/core/r/run'
import { useBasemapStore } from '@/core/themes/basemap-store'
import { useThemeStore } from '@/core/themes/store'
import { useSpatialStore } from '@/layers/spatial-store'
import { activeBasemapId } from '@/styling/basemaps'
import { adjustBboxForAspectRatio, sidesOf, targetSides } from './aspect-ratio'
import { generateGgplotCode } from './code/ggplot'
import { type Dialect, type MapExportOptions, mapBox } from './code/params'
import { generateTmapCode } from './code/tmap'
import { atOpening, type CodeSettings, INITIAL_SETTINGS, withAspect } from './code-settings'
import type { ExportDialogProps } from './exported-map'
import { FileSection } from './FileSection'
import { useLayerFacts } from './layer-facts'
import { AnnotationsPanel } from './panel/AnnotationsPanel'

/**
 * Both generators take the same parameters, so the hook can pick one by `mode` and treat them
 * alike.
 */
const DIALECTS = {
  tmap: { title: 'Export to Tmap', generate: generateTmapCode },
  ggplot: { title: 'Export to ggplot', generate: generateGgplotCode },
}

/** What stops a script whose basemap can't be fetched, in the words of maptiles. */
const NO_TILES = 'occurred while downloading the tiles'

/**
 * Adds to R's message and doesn't replace it. The line break shows because the error line keeps
 * white space.
 */
const withAdvice = (error: string) =>
  error.includes(NO_TILES) ? `${error}\nOffline, choose "No Basemap" for the map: it needs no network.` : error

type ExportCodeDialogProps = ExportDialogProps & { mode: Dialect }

/** The map as R code in one dialect: shown while it is shaped, then run, copied or rendered to a file. */
export function ExportCodeDialog({ open, ...props }: ExportCodeDialogProps) {
  const { mapContainerRef } = props
  // Held here and not in `OpenDialog`, which unmounts on closing: the entries would be lost, and
  // with them the knowledge that a run is still going.
  const [settings, setSettings] = useState(INITIAL_SETTINGS)
  const [isRunning, setRunning] = useState(false)
  // A layout effect updates the settings before the browser paints, so a reopened dialog doesn't
  // flash the legend, arrow and zoom of last time. The store is read once through `getState`; a
  // subscription would reseed the annotations over the user's edits while the dialog is open.
  useLayoutEffect(() => {
    if (open) setSettings((last) => atOpening(last, useSpatialStore.getState(), sidesOf(mapContainerRef.current)))
  }, [open, mapContainerRef])
  return open && <OpenDialog {...props} {...{ settings, setSettings, isRunning, setRunning }} />
}

/** The preview, and the way to run it. */
function useScript(mode: Dialect, { aspect, annotations, activeView }: CodeSettings, container: HTMLElement | null) {
  const layers = useSpatialStore((spatial) => spatial.layers)
  const viewBbox = useSpatialStore((spatial) => spatial.viewBbox)
  const overrideId = useBasemapStore((basemap) => basemap.overrideBasemapId)
  const basemapId = useThemeStore((theme) => activeBasemapId(overrideId, theme.current))

  // Both are undefined when there is no view yet, the container has no size, or the preset is
  // "none".
  const [width, height] = useMemo(
    () => (viewBbox && targetSides(aspect, sidesOf(container))) || [],
    [viewBbox, aspect, container],
  )
  // Without a target shape there is no adjusted box. The test for zero sides also keeps a custom
  // ratio with an empty side away from the division.
  const adjustedBbox = useMemo(
    () => (viewBbox && width && height ? adjustBboxForAspectRatio(viewBbox, width, height) : null),
    [viewBbox, width, height],
  )
  // The box is memoised, so the hook gets the same one on each render until the view or the
  // adjusted box changes.
  const { facts, whenKnown } = useLayerFacts(
    useMemo(() => mapBox({ adjustedBbox, viewBbox }), [adjustedBbox, viewBbox]),
  )

  const { generate } = DIALECTS[mode]
  const params = {
    layers,
    facts,
    viewBbox,
    adjustedBbox,
    tileZoom: aspect.tileZoom,
    basemapId,
    activeView,
    annotations,
  }

  // Lives as long as the open dialog: closing it drops the message.
  const [error, setError] = useState('')
  /** The console lies behind the dialog. */
  function fail(message: string) {
    setError(message)
    consoleError(message)
  }

  // Without options the script shows the map; with them it saves to their file.
  async function run(exportOpts?: MapExportOptions) {
    setError('')
    // Read before the wait for the facts, so that `execute` gets the value that held when the run
    // was asked for, not one that changed meanwhile.
    const { interrupted } = rClient
    // The preview may have been written while facts were still being fetched. This waits for them
    // and puts them in place of the ones in `params`; the rest stays as it was in the render that
    // started the run.
    const script = generate({ ...params, facts: await whenKnown, exportOpts })
    const result = await settled(rClient.execute(script, interrupted))
    if (!result.success) fail(withAdvice(result.error))
  }
  // The preview and the copied text have no file options, so they never contain the step that
  // saves.
  return { code: generate(params), run, error, fail }
}

type OpenDialogProps = Omit<ExportCodeDialogProps, 'open'> & {
  settings: CodeSettings
  /**
   * Takes only a function of the last settings, not a finished value.
   */
  setSettings(change: (settings: CodeSettings) => CodeSettings): void
  isRunning: boolean
  setRunning(isRunning: boolean): void
}

function OpenDialog({ mode, mapContainerRef, onClose, settings, setSettings, isRunning, setRunning }: OpenDialogProps) {
  const { annotations, aspect, activeView, exportOpen, file } = settings
  const { code, run, error, fail } = useScript(mode, settings, mapContainerRef.current)
  // Merges one level deep. A nested group such as `annotations` is replaced whole, so its caller
  // has to spread the old one into the new.
  const change = (fields: Partial<CodeSettings>) => setSettings((last) => ({ ...last, ...fields }))

  async function runInConsole() {
    // This state belongs to the outer component, so the button is still disabled if the dialog is
    // closed and reopened during a run, and the reset below still arrives.
    setRunning(true)
    await run()
    setRunning(false)
  }

  return (
    <Modal
      title={DIALECTS[mode].title}
      onClose={onClose}
      className="h-[84vh] w-225"
      bodyClassName="flex flex-col overflow-hidden p-0"
    >
      <div className="flex flex-none items-center gap-2 border-b px-4 py-2">
        <Button size="sm" className="min-w-32" disabled={isRunning} onClick={runInConsole}>
          <Play className="size-3.5" />
          {isRunning ? 'Running…' : 'Run in Console'}
        </Button>
        <CopyButton text={code} confirmMs={2000} className="min-w-28">
          Copy Code
        </CopyButton>
        <hr className="mx-1 h-4 border-t-0 border-l" />
        <Checkbox checked={activeView} onChange={(on) => change({ activeView: on, exportOpen: false })}>
          Active View
        </Checkbox>
        <span className="ml-auto" title={activeView ? 'Disable Active View to export to file' : undefined}>
          <Button
            variant="outline"
            size="sm"
            className="group"
            aria-expanded={exportOpen}
            disabled={activeView}
            onClick={() => change({ exportOpen: !exportOpen })}
          >
            Export to File
            <ChevronDown className="size-3.5 transition-transform group-aria-expanded:rotate-180" />
          </Button>
        </span>
      </div>
      <ErrorLine className="max-h-24 flex-none overflow-y-auto whitespace-pre-wrap border-b px-4 py-2">
        {error}
      </ErrorLine>
      <div className="flex min-h-0 flex-1">
        <AnnotationsPanel
          mode={mode}
          annotations={annotations}
          patch={(fields) => change({ annotations: { ...annotations, ...fields } })}
          aspect={aspect}
          onArChange={(fields) => change(withAspect(settings, fields, sidesOf(mapContainerRef.current)))}
        />
        <div className="flex min-w-0 flex-1 flex-col">
          <CodeBlock
            aria-label="R code"
            className="wrap-normal flex-1 select-all whitespace-pre rounded-none border-0 px-4 py-3"
          >
            {code}
          </CodeBlock>
          {exportOpen && (
            <FileSection
              value={file}
              onChange={(changed) => change({ file: changed })}
              onRender={run}
              onFailure={fail}
            />
          )}
        </div>
      </div>
    </Modal>
  )
}
