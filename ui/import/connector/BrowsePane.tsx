/*
 * Lets the user pick a source's dataset and fill in what its code needs. The list and the form
 * meet in the connector store: the pane reads the selection from there, and each field writes its
 * value back. On every change the form builds a new plan from the selection, the store's state and
 * the API keys, and hands it to `PlanForm`, which frames the fields. Kaggle selections get their
 * own fields in place of the parameter grid.
 */
import { Cloud, KeyRound } from 'lucide-react'
import { Field, Input, Select } from '@/core/components/fields'
import { EmptyState } from '@/core/components/Panel'
import { useApiKeysStore } from '@/core/stores/api-keys'
import { Notice } from '../Notice'
import { VarNameField } from '../VarNameField'
import { KaggleFields } from './KaggleFields'
import { KAGGLE_KEYS_MISSING } from './kaggle'
import { FRED_PARAMS } from './live-code'
import { PlanForm, RequiredLabel } from './PlanForm'
import { browsePlan } from './plan'
import { SourceList } from './SourceList'
import type { DataSourceParam } from './sources/definition'
import { type Selection, useConnectorStore } from './store'

export function BrowsePane({ onClose }: { onClose(): void }) {
  const selection = useConnectorStore((s) => s.selection)
  return (
    <div className="flex min-h-0 flex-1">
      <SourceList />
      {selection ? (
        <SelectionForm selection={selection} onClose={onClose} />
      ) : (
        <EmptyState
          icon={Cloud}
          title="Select a source and dataset to configure it."
          hint="API keys can be set in Settings → API Keys."
        />
      )}
    </div>
  )
}

/**
 * A dataset brings its own parameters. Any other selection has them only if its source is of the
 * dynamic type "fred"; the rest get an empty list, so just the variable name is asked for.
 */
function paramsOf(selection: Selection): readonly DataSourceParam[] {
  if (selection.kind === 'dataset') return selection.dataset.params
  return selection.source.dynamicType === 'fred' ? FRED_PARAMS : []
}

function SelectionForm({ selection, onClose }: { selection: Selection; onClose(): void }) {
  // Subscribes to the whole store on purpose of the plan, which is given the full state: any
  // change there renders the form anew and rebuilds the plan.
  const state = useConnectorStore()
  const keys = useApiKeysStore((s) => s.keys)
  const { label, description } = selection.kind === 'dataset' ? selection.dataset : selection.result
  // Holds the name of the key to look up in `keys`, not the key itself. A source without it shows
  // no warning; a missing or blank key does.
  const { requiresKey } = selection.source
  const isKaggle = selection.kind === 'kaggle'
  return (
    <PlanForm plan={browsePlan(selection, state, keys)} onClose={onClose}>
      <header className="wrap-anywhere select-text border-b pb-3">
        <h3 className="font-semibold text-sm">{label}</h3>
        <p className="mt-0.5 max-h-24 overflow-y-auto text-muted">{description}</p>
      </header>
      {isKaggle ? (
        <KaggleFields />
      ) : (
        <div className="grid grid-cols-2 items-end gap-3">
          {paramsOf(selection).map((param) => (
            <ParamField key={param.id} param={param} />
          ))}
          <VarNameField value={state.varName} onChange={(varName) => useConnectorStore.setState({ varName })} />
        </div>
      )}
      {requiresKey && !keys[requiresKey] && (
        <Notice tone="warning" icon={KeyRound}>
          {isKaggle ? KAGGLE_KEYS_MISSING : 'This source requires an API key. Add it in Settings → API Keys.'}
        </Notice>
      )}
    </PlanForm>
  )
}

function ParamField({ param }: { param: DataSourceParam }) {
  // The default is shown but not stored until the user edits the field, so `params` may lack an
  // entry and its readers must allow for that. `??` leaves a field that the user has emptied
  // empty, instead of bringing the default back.
  const value = useConnectorStore((s) => s.params[param.id] ?? param.default)
  // The store merges only at its top level, so `params` is copied here; passing the one entry
  // alone would drop the other parameters.
  const onChange = ({ target }: { target: { value: string } }) =>
    useConnectorStore.setState(({ params }) => ({ params: { ...params, [param.id]: target.value } }))
  return (
    <Field stacked label={param.required ? <RequiredLabel>{param.label}</RequiredLabel> : param.label}>
      {param.type === 'select' ? (
        <Select value={value} onChange={onChange}>
          {param.options?.map((option) => (
            <option key={option} value={option}>
              {option || '(all)'}
            </option>
          ))}
        </Select>
      ) : (
        <Input type={param.type} placeholder={param.placeholder} value={value} onChange={onChange} />
      )}
    </Field>
  )
}
