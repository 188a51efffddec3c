/*
 * Shows the form of one toolbox tool and runs it. The form state and the pipeline go through
 * planTool on each render, and that plan feeds the preview, the copied code, the buttons and the
 * inputs offered. The pipeline belongs to the parent: piping hands it a longer one, an edit
 * reopens a completed one, and a successful run clears it.
 */
import { Fragment, useState } from 'react'
import { CopyButton } from '@/core/components/CopyButton'
import { Checkbox } from '@/core/components/fields'
import { CodePreview } from './form/CodePreview'
import { FieldRow } from './form/FieldRow'
import { FormFrame, PipeButton, RunButton, useRun } from './form/FormFrame'
import { datasetFields, initValues, type ToolField, type ToolOperation } from './model'
import { predictColumns, type ToolPipeline } from './pipeline'
import { chosenObjects, codeOf, type FormState, isStoredLayer, planTool, withValue } from './plan'
import { runTool } from './run-tool'
import type { DatasetSelection } from './selected-rows'
import { useSession } from './session'
import { usePlainest } from './use-plainest'

type ToolFormProps = {
  tool: ToolOperation
  pipeline: ToolPipeline | null
  onPipeline(pipeline: ToolPipeline | null): void
}

/**
 * With a pipeline, the tool's first dataset field is set to the pipeline's initial dataset, over
 * its default. Spreading null adds nothing, so without a pipeline the defaults stand.
 */
const initialForm = (tool: ToolOperation, pipeline: ToolPipeline | null): FormState => ({
  values: { ...initValues(tool), ...(pipeline && { [datasetFields(tool)[0]?.id ?? 'ds']: pipeline.initialDs }) },
  typedOutput: pipeline?.finalOutputName ?? null,
  unticked: [],
})

function SelectedRowsToggle(props: {
  selection: DatasetSelection
  checked: boolean
  onChange(checked: boolean): void
}) {
  const { selection, ...toggle } = props
  // Reads "3 of 10" when the total is known and "3 selected" when it is null.
  const count = `${selection.indices.length} ${selection.total === null ? 'selected' : `of ${selection.total}`}`
  return (
    <span className="-mt-1 flex" title="Only the rows selected on the map / in the data viewer are passed to this tool">
      <Checkbox {...toggle} className="text-accent">
        Use selected rows only ({count})
      </Checkbox>
    </span>
  )
}

export function ToolForm({ tool, pipeline, onPipeline }: ToolFormProps) {
  // The pipeline is read for the first render only. Later changes to it reach the form through
  // planTool, not through these values.
  const [form, setForm] = useState(() => initialForm(tool, pipeline))
  const [onlyView, setOnlyView] = useState(false)
  const { state, run } = useRun()
  const plan = usePlainest(planTool(tool, form, pipeline, useSession(chosenObjects(tool, form.values))))
  const { piped, refusal } = plan
  const inputOf = (id: string) => plan.inputs.find(({ field }) => field === id)
  // Passes the input's columns through the piped steps, so that a field offers what exists after
  // them and not just the columns of the original dataset.
  const columnsOf = (id: string) => predictColumns(pipeline?.steps ?? [], inputOf(id)?.meta.columns ?? [])

  function change(id: string, text: string) {
    setForm((old) => withValue(tool, old, id, text))
    // An edit after the last step was piped means that this tool is to be a further step.
    if (pipeline?.isComplete) onPipeline({ ...pipeline, isComplete: false })
  }

  function pipe() {
    if (!piped) return
    // When the pipeline has ended, a second Run must not aim this tool at the input.
    setForm({ ...form, typedOutput: piped.finalOutputName })
    onPipeline(piped)
  }

  async function runForm() {
    // A falsy result ends without a message and keeps the pipeline, so the steps aren't lost.
    if (!(await runTool(tool, form, pipeline, onlyView))) return undefined
    if (pipeline) onPipeline(null)
    // Here pipeline is still the value from the render that started the run, so the message is
    // right although the parent has just been told to clear it.
    return `${pipeline ? 'Pipeline done' : 'Done'} — opened in Data Viewer`
  }

  // Within a pipeline the dataset and output name fields are left out, as the pipeline supplies
  // both. The toggle for selected rows is decided separately, so it can appear without its field,
  // though not for a field that visibleWhen hides.
  function row(field: ToolField) {
    const { id, type } = field
    const input = inputOf(id)
    // The form records the fields whose tick was removed, so a field that was never touched counts
    // as ticked.
    const tick = (on: boolean) =>
      setForm({ ...form, unticked: on ? form.unticked.filter((one) => one !== id) : [...form.unticked, id] })
    return (
      <Fragment key={id}>
        {!(pipeline && (type === 'dataset' || type === 'output-name')) && (
          <FieldRow
            dialect="toolbox"
            field={field}
            values={{ ...form.values, out: plan.output }}
            columnsOf={columnsOf}
            onChange={(text) => change(id, text)}
          />
        )}
        {input?.selection && field.visibleWhen?.(form.values) !== false && (
          <SelectedRowsToggle selection={input.selection} checked={Boolean(input.rows)} onChange={tick} />
        )}
      </Fragment>
    )
  }

  // Offered when at least one input is a stored layer. The choice isn't part of the form state,
  // and goes to runTool as an argument of its own.
  const viewToggle = plan.inputs.some(({ listed }) => isStoredLayer(listed)) && (
    <span
      className="flex flex-none"
      title="Pre-filter the connected spatial dataset by the current map view before running"
    >
      <Checkbox checked={onlyView} onChange={setOnlyView}>
        Use only current view
      </Checkbox>
    </span>
  )
  return (
    <FormFrame
      tool={tool}
      preview={<CodePreview plan={plan} />}
      outcome={plan.body ? state : { error: refusal }}
      aside={viewToggle}
      buttons={
        <>
          <CopyButton text={codeOf(plan)}>Copy Code</CopyButton>
          <PipeButton tooltip="Pipe this output into the next tool" disabled={!piped} onClick={pipe} />
          <RunButton running={state.running} disabled={refusal !== undefined} onClick={() => run(runForm)}>
            Run
          </RunButton>
        </>
      }
    >
      {tool.fields.map(row)}
    </FormFrame>
  )
}
