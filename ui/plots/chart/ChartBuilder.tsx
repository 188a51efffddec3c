/*
 * Holds the whole chart as one state value and turns it into ggplot code on each render. The three
 * columns pick the dataset and its variables, edit the mappings, layers, labels and theme, and
 * show the code with its preview. `fieldsOf` binds parts of the chart, so a child's change travels
 * up through `part` to `setChart`, and the next render gives new code. The preview gets that code
 * only once the dataset is named and some aesthetic has a variable.
 */
import { useState } from 'react'
import { Modal } from '@/core/components/Modal'
import { fieldsOf } from '@/core/controls/bind'
import { Section } from '@/core/controls/Section'
import { AestheticSlot } from './AestheticSlot'
import { AES_SLOTS, firstEmptySlot } from './aesthetics'
import { buildGgplotCode } from './code'
import { GeomLayerAccordion } from './GeomLayerAccordion'
import { LabelsTab } from './LabelsTab'
import { makeDefaultState, withDataset } from './model'
import { ResultColumn } from './ResultColumn'
import { ThemeTab } from './ThemeTab'
import { useDataset } from './use-dataset'
import { usePreview } from './use-preview'
import { VariablesColumn } from './VariablesColumn'
import type { VarType } from './var-types'

const TABS = ['Aesthetics', 'Labels', 'Theme'] as const

export default function ChartBuilder({ onClose }: { onClose(): void }) {
  // Passed uncalled, so React builds the default chart for the first render only.
  const [chart, setChart] = useState(makeDefaultState)
  const [tab, setTab] = useState<(typeof TABS)[number]>('Aesthetics')
  // Kept here because switching tabs unmounts the accordion. The first layer starts unfolded;
  // undefined means all are folded.
  const [expandedId, setExpandedId] = useState(chart.layers[0]?.id)
  const [draggedType, setDraggedType] = useState<VarType>()
  // The preview runs unasked, so it takes only what names an object: `q()` in the field would end R.
  const { datasetCode, columns, isNamed: hasDataset } = useDataset(chart.dataset)
  const code = buildGgplotCode({ ...chart, dataset: datasetCode })
  // Without a variable, R could only complain that there is none.
  const hasVariable = Object.values(chart.aes).some((column) => column !== '')
  // `code` is built regardless and still goes to the result column; only the preview is held back.
  const preview = usePreview(chart, hasDataset && hasVariable ? code : '')

  const part = fieldsOf(chart, setChart)
  // Nested binding: a change to one slot goes out as a whole `aes`, which `part('aes')` passes on
  // into the chart.
  const mapping = fieldsOf(chart.aes, part('aes').onChange)

  // With every slot filled there is no empty one, and the call changes nothing.
  function assign(column: string) {
    const slot = firstEmptySlot(chart.aes)
    if (slot) mapping(slot).onChange(column)
  }

  // `key={tab}` on the tab panel makes a new element for each tab, so its scroll position starts
  // at the top.
  return (
    <Modal
      title="Create Chart"
      onClose={onClose}
      className="top-[5vh] h-[90vh] max-h-none w-[92vw] max-w-300"
      bodyClassName="grid grid-cols-[minmax(9rem,14rem)_minmax(20rem,23rem)_minmax(17rem,1fr)] grid-rows-1 divide-x p-0"
    >
      <VariablesColumn
        dataset={chart.dataset}
        columns={columns}
        onDatasetChange={(dataset) => setChart(withDataset(chart, dataset))}
        onAssign={assign}
        onDrag={setDraggedType}
      />
      <div className="flex flex-col">
        <div role="tablist" className="flex flex-none border-b px-2">
          {TABS.map((name) => (
            <button
              key={name}
              type="button"
              role="tab"
              aria-selected={name === tab}
              className="-mb-px h-9 border-transparent border-b-2 px-2 font-medium text-muted transition-colors hover:text-fg aria-selected:border-accent aria-selected:text-fg"
              onClick={() => setTab(name)}
            >
              {name}
            </button>
          ))}
        </div>
        <div key={tab} role="tabpanel" aria-label={tab} className="min-h-0 flex-1 divide-y overflow-y-auto">
          {tab === 'Aesthetics' && (
            <>
              <Section title="Aesthetic Mappings">
                <div className="grid gap-1 [--label-width:4rem]">
                  {AES_SLOTS.map((slot) => (
                    <AestheticSlot
                      key={slot}
                      slot={slot}
                      columns={columns}
                      draggedType={draggedType}
                      {...mapping(slot)}
                    />
                  ))}
                </div>
              </Section>
              <GeomLayerAccordion
                aes={chart.aes}
                columns={columns}
                expandedId={expandedId}
                onExpand={setExpandedId}
                {...part('layers')}
              />
            </>
          )}
          {tab === 'Labels' && <LabelsTab aes={chart.aes} {...part('labels')} />}
          {tab === 'Theme' && <ThemeTab {...part('theme')} />}
        </div>
      </div>
      <ResultColumn code={code} preview={preview} hasDataset={hasDataset} onDrawn={onClose} />
    </Modal>
  )
}
