/** The state of one opening of the dialog, and what the user can do with it. */
import { useCallback, useEffect, useRef, useState } from 'react'
import { rClient } from '@/core/r/client'
import { errorMessage } from '@/core/r/errors'
import type { FileLayer } from '@/core/r/protocol'
import { consoleError, type RunResult, runCode } from '@/core/r/run'
import { openResult } from '../run-import'
import { useIsOpen } from '../use-close'
import { detectFormat, FORMATS, type LoadFormat, type LoadOptions, varNameFromPath } from './formats'
import { layersToChoose, withLayerNames } from './layers'
import { type AddedColumn, buildLoadCode, type LoadColumn, type LoadRequest } from './load-code'
import { loadColumn, previewRequest } from './preview'

/**
 * Stands in delimiterPreset to say that the real separator is in customDelimiter.
 */
export const CUSTOM_DELIMITER = 'custom'

export type LoadForm = Omit<LoadOptions, 'delimiter' | 'isLayerChosen'> & {
  filePath: string | null
  format: LoadFormat
  varName: string
  delimiterPreset: string
  customDelimiter: string
  availableSheets: readonly string[]
  /** Empty until a file turned out to have several. */
  availableLayers: readonly FileLayer[]
  /** Null until a preview has filled them. */
  columns: readonly LoadColumn[] | null
  newColumns: readonly AddedColumn[]
  previewing: boolean
  loading: boolean
  error: string | null
}

export type FormProps = { form: LoadForm; change(patch: Partial<LoadForm>): void }

/**
 * What a preview produced belongs to one file and format, so this is spread over the form whenever
 * either is chosen. Added columns go with it.
 */
const UNPREVIEWED = { columns: null, newColumns: [], previewing: false }

const INITIAL: LoadForm = {
  ...UNPREVIEWED,
  filePath: null,
  format: 'csv',
  varName: '',
  delimiterPreset: ',',
  customDelimiter: '',
  hasHeader: true,
  skipRows: 0,
  encoding: 'UTF-8',
  naStrings: 'NA',
  sheet: '',
  availableSheets: [],
  crsOverride: '',
  layerName: '',
  availableLayers: [],
  loading: false,
  error: null,
}

function optionsOf(form: LoadForm): LoadOptions {
  const delimiter = form.delimiterPreset === CUSTOM_DELIMITER ? form.customDelimiter : form.delimiterPreset
  // A filled list of layers means that layerName came from it, so the flag is derived here and not
  // stored in the form.
  return { ...form, delimiter, isLayerChosen: form.availableLayers.length > 0 }
}

/** For another file. The name of a layer stays if it was typed. */
const withoutLayers = (form: LoadForm): LoadForm =>
  form.availableLayers.length > 0 ? { ...form, availableLayers: [], layerName: '' } : form

/** A tabular file is looked at first: there are some that R reads wrongly without a word. */
async function runLoad(request: LoadRequest): Promise<RunResult> {
  const { filePath, format } = request
  let { options } = request
  if (FORMATS[format].kind === 'tabular') {
    const reply = await rClient.dataLayout(previewRequest(filePath, format, options))
    // Without a layout nothing is run; the failed reply serves as the result of the load.
    if (!reply.success) return reply
    options = { ...options, layout: reply.layout }
  }
  const result = await runCode(buildLoadCode({ ...request, options }), { reportError: false })
  // Advice on the encoding is added to the error if the load failed, and printed to the console if
  // it succeeded.
  const advice = options.layout?.encoding_advice
  if (!advice) return result
  if (!result.success) return { ...result, error: `${result.error}\n${advice}` }
  consoleError(advice)
  return result
}

export function useLoadForm(initialFilePath: string | null | undefined, onClose: () => void) {
  const [form, setForm] = useState(INITIAL)
  // Merges into the latest state, not the one of this render, so patches sent after an await don't
  // undo edits made meanwhile.
  const change = (patch: Partial<LoadForm>) => setForm((form) => ({ ...form, ...patch }))
  const isOpen = useIsOpen()
  /** Counts the choices of file and format: a preview of an earlier one is dropped. */
  const choices = useRef(0)
  const nameField = useRef<HTMLInputElement>(null)

  // Must keep its identity between renders, or the effect below would take the initial file again
  // and wipe the user's input.
  const takeFile = useCallback((filePath: string, { keepsName = false } = {}) => {
    choices.current++
    const file = { filePath, format: detectFormat(filePath), sheet: '', availableSheets: [], error: null }
    setForm((form) => {
      // After browsing, a name already in the field stays, even one derived from the previous
      // file: with "a" from a.csv, choosing b.csv keeps "a". An initial file always sets its own
      // name.
      const varName = (keepsName && form.varName) || varNameFromPath(filePath)
      return { ...withoutLayers(form), ...UNPREVIEWED, ...file, varName }
    })
  }, [])

  useEffect(() => {
    if (initialFilePath) takeFile(initialFilePath)
  }, [initialFilePath, takeFile])

  async function browse() {
    // Outside the desktop shell there is no bridge, so path is undefined and nothing happens.
    const path = await globalThis.desktopBridge?.dialog.openDataFile()
    if (!path) return
    takeFile(path, { keepsName: true })
    // On the button, Enter would open the chooser again.
    nameField.current?.focus()
  }

  function chooseFormat(format: LoadFormat) {
    choices.current++
    setForm((form) => ({ ...withoutLayers(form), ...UNPREVIEWED, format }))
  }

  /** The options with the layer that they mean. Null when the user has to choose it first. */
  async function optionsWithLayer(filePath: string): Promise<LoadOptions | null> {
    const options = optionsOf(form)
    const choice = choices.current
    const isNamed = options.isLayerChosen || options.layerName.trim() !== ''
    const availableLayers = isNamed ? [] : await layersToChoose(filePath, form.format)
    const [first, second] = availableLayers
    // No layers to choose from means a named layer, a format without a list, at most one layer, or
    // none that holds anything. The options then go on as they are.
    if (!first) return options
    const error = second ? 'This file has several layers. Choose one under Layer.' : null
    if (choice === choices.current) change({ availableLayers, layerName: first.name, error })
    // With layers a, b and c of which only b holds rows, b is taken and work goes on; with two
    // filled ones the user must choose. The layer is returned in the options because form is the
    // snapshot of this render and won't show the change.
    return second ? null : { ...options, layerName: first.name, isLayerChosen: true }
  }

  async function preview() {
    const { filePath, format } = form
    if (filePath === null) return
    const choice = choices.current
    change({ previewing: true, error: null })
    const options = await optionsWithLayer(filePath)
    // Leaves previewing alone: the newer choice has already reset it, and may have a preview of
    // its own running.
    if (choice !== choices.current) return
    // The error stays, as optionsWithLayer has just set it.
    if (!options) return change({ previewing: false })
    // A rejected call is turned into a failed reply, so both kinds of failure take the same path.
    const reply = await rClient
      .previewData(previewRequest(filePath, format, options))
      .catch((failure) => ({ success: false as const, error: errorMessage(failure) }))
    const error = reply.success
      ? null
      : await withLayerNames(reply.error || 'Preview failed', filePath, format, options)
    // Checked again because looking up the layer names may have waited for R once more.
    if (choice !== choices.current) return
    if (!reply.success) return change({ previewing: false, error })
    const { columns, sheet_names: availableSheets } = reply.result
    const [firstSheet] = availableSheets
    // Replaces the columns with fresh ones, so a refresh discards edits to types, formulas and
    // inclusion. Added columns are kept.
    change({ previewing: false, columns: columns.map(loadColumn) })
    // Reads the sheet from the latest state: one that is already set wins, otherwise the first of
    // the list is selected.
    if (firstSheet !== undefined) setForm((form) => ({ ...form, availableSheets, sheet: form.sheet || firstSheet }))
  }

  async function load() {
    const { filePath, format, newColumns } = form
    const varName = form.varName.trim()
    // Loading without a preview is allowed; the script then reads the file without converting or
    // dropping columns.
    const columns = form.columns ?? []
    if (filePath === null) return change({ error: 'Please select a file' })
    if (varName === '') return change({ error: 'Variable name is required' })
    if (newColumns.some(({ name }) => !name.trim())) return change({ error: 'All added columns must have a name' })

    change({ loading: true, error: null })
    const options = await optionsWithLayer(filePath)
    if (!options) return change({ loading: false })
    const result = await runLoad({ varName, filePath, format, options, columns, newColumns })
    if (!result.success) {
      const error = await withLayerNames(result.error, filePath, format, options)
      // The dialog may have been closed while R was working, and then the console is the place
      // left for the error.
      return isOpen() ? change({ loading: false, error }) : consoleError(error)
    }

    const { kind } = FORMATS[format]
    // A geometry column makes the result spatial whatever the format, but that is known only after
    // a preview.
    const isSpatial = kind === 'spatial' || columns.some(({ isGeometry }) => isGeometry)
    if (kind !== 'raster') openResult({ name: varName, isSpatial })
    if (isOpen()) onClose()
  }

  return { form, change, nameField, browse, chooseFormat, preview, load }
}
