/*
 * Supplies the ribbon's menus for tools, segment types and snapping. The tool and segment choices
 * and the snapping switch go to the geometry edit store, while the snapping options go to the
 * spatial settings store and are saved after each change. The components subscribe to single
 * values and write through the stores, so button and menu show the same state.
 */
import { Check, Magnet } from 'lucide-react'
import { Fragment } from 'react'
import { cn } from '@/core/components/cn'
import { MenuCheckItem, MenuItem, MenuLabel, MenuSeparator } from '@/core/components/DropdownMenu'
import { Input } from '@/core/components/fields'
import type { GeometryFamily } from '@/core/geometry-family'
import {
  DEFAULT_SNAP_SETTINGS,
  type SnapKind,
  type SnapSettings,
  useSpatialSettingsStore,
} from '@/core/stores/spatial-settings'
import { saveSpatialSettings } from '@/layers/settings-file'
import { editStore, useGeometryEditStore } from '../store'
import { SplitButton, UpwardMenu } from './controls'
import { CURVE_DEFS, TOOL_DEFS, type ToolDef, toolsForGeometry, toolTitle } from './tool-defs'

type ChoiceProps = Pick<ToolDef, 'icon' | 'label'> & { keyHint?: string; chosen: boolean; onSelect(): void }

/**
 * The check mark is made invisible rather than left out, so that the rows keep the same layout
 * whether chosen or not.
 */
function Choice({ icon: Icon, label, keyHint, chosen, onSelect }: ChoiceProps) {
  return (
    <MenuItem onSelect={onSelect}>
      <Icon className={cn('size-3.5', chosen ? 'text-accent' : 'text-muted')} />
      <span className="flex-1">{label}</span>
      {keyHint && <kbd className="font-sans text-2xs text-muted">{keyHint}</kbd>}
      <Check className={cn('size-3.5 text-accent', !chosen && 'invisible')} />
    </MenuItem>
  )
}

export function ToolMenu({ geometryType, isEditMode }: { geometryType: GeometryFamily; isEditMode: boolean }) {
  const activeToolId = useGeometryEditStore((state) => state.activeToolId)
  const { select, create, modify } = toolsForGeometry(geometryType, isEditMode)
  // With no active tool the main button offers the first Create tool, "Add Point(s)" for POINT and
  // "Draw" for other families, and a click activates it. `create` always has a first entry, so the
  // last fallback serves the type checker.
  const shown = activeToolId ? TOOL_DEFS[activeToolId] : (create[0] ?? TOOL_DEFS.draw)
  // A group without tools loses its heading too: outside edit mode Select is empty, and for POINT
  // so is Modify. The order of the keys here is the order in the menu.
  const sections = Object.entries({ Select: select, Create: create, Modify: modify }).filter(
    ([, tools]) => tools.length > 0,
  )

  const menu = sections.map(([heading, tools]) => (
    <Fragment key={heading}>
      <MenuLabel>
        <span className="uppercase">{heading}</span>
      </MenuLabel>
      {tools.map(({ id, icon, label, key }) => (
        <Choice
          key={id}
          icon={icon}
          label={label}
          keyHint={key}
          chosen={id === activeToolId}
          onSelect={() => editStore().setActiveTool(id)}
        />
      ))}
    </Fragment>
  ))
  return (
    <SplitButton
      look="accent"
      icon={shown.icon}
      title={toolTitle(shown)}
      onClick={() => editStore().setActiveTool(shown.id)}
      menuTitle="Choose tool"
      menu={menu}
    >
      {shown.label}
    </SplitButton>
  )
}

export function SegmentMenu() {
  const curveType = useGeometryEditStore((state) => state.curveType)
  // The lookup falls back to the straight line, which must therefore stay first in `CURVE_DEFS`.
  const current = CURVE_DEFS.find(({ mode }) => mode === curveType) ?? CURVE_DEFS[0]
  return (
    <UpwardMenu
      look={curveType === 'none' ? 'plain' : 'accent'}
      icon={current.icon}
      label={<span className="@max-3xl:hidden">{current.shortLabel}</span>}
      title="Segment type — straight or curve construction"
    >
      {CURVE_DEFS.map(({ mode, icon, label }) => (
        <Choice
          key={mode}
          icon={icon}
          label={label}
          chosen={mode === curveType}
          onSelect={() => editStore().setCurveType(mode)}
        />
      ))}
    </UpwardMenu>
  )
}

const SNAP_KIND_LABELS: [SnapKind, string][] = [
  ['vertex', 'Vertices'],
  ['edge', 'Edges'],
  ['midpoint', 'Midpoints'],
  ['intersection', 'Intersections'],
]

/**
 * Merges into the settings as they are at the time of the call, not as they were last rendered.
 * The merge is one level deep: a change to `kinds` has to bring all kinds along, as `SnapOptions`
 * does, or the others would be lost. Saving is started but not awaited.
 */
function changeSnapSettings(change: Partial<SnapSettings>) {
  const { snapSettings, setSnapSettings } = useSpatialSettingsStore.getState()
  setSnapSettings({ ...snapSettings, ...change })
  void saveSpatialSettings()
}

/**
 * Keeps the tolerance between 2 and 50: "1" gives 2 and "80" gives 50. An empty field and "0" are
 * both falsy as numbers and take the default.
 */
const readTolerance = (text: string) => Math.max(2, Math.min(50, Number(text) || DEFAULT_SNAP_SETTINGS.tolerancePx))

/**
 * Each option takes effect at once, without a confirming step. Key presses in the tolerance field
 * are stopped there, so that handlers further up, such as the menu's, don't act on what is being
 * typed.
 */
function SnapOptions() {
  const { kinds, tolerancePx } = useSpatialSettingsStore((state) => state.snapSettings)
  return (
    <>
      <MenuLabel>Snap to</MenuLabel>
      {SNAP_KIND_LABELS.map(([kind, label]) => (
        <MenuCheckItem
          key={kind}
          checked={kinds[kind]}
          onCheckedChange={(on) => changeSnapSettings({ kinds: { ...kinds, [kind]: on } })}
        >
          {label}
        </MenuCheckItem>
      ))}
      <MenuSeparator />
      <div className="flex items-center gap-2 px-2 py-0.5 text-muted">
        <span className="flex-1">Tolerance</span>
        {/* Left as typed until the field is left: the 1 of 12 must not turn into a 2. */}
        <Input
          type="number"
          aria-label="Tolerance"
          min={2}
          max={50}
          defaultValue={tolerancePx}
          className="h-6 w-14"
          onChange={(event) => changeSnapSettings({ tolerancePx: readTolerance(event.target.value) })}
          onBlur={(event) => {
            // The field is uncontrolled, so React won't correct its text. Writing the stored value
            // back shows the one in force: after typing 80 the field changes to 50 on leaving.
            event.target.value = String(tolerancePx)
          }}
          onKeyDown={(event) => event.stopPropagation()}
        />
        px
      </div>
    </>
  )
}

/**
 * The main button switches snapping as a whole and leaves the chosen kinds and the tolerance as
 * they are, so they apply again when it is switched back on.
 */
export function SnapControl() {
  const isSnapping = useGeometryEditStore((state) => state.isSnapping)
  return (
    <SplitButton
      compact
      look={isSnapping ? 'accent' : 'plain'}
      icon={Magnet}
      title="Toggle snapping"
      aria-pressed={isSnapping}
      onClick={() => editStore().setSnapping(!isSnapping)}
      menuTitle="Snapping options"
      menu={<SnapOptions />}
    >
      Snap
    </SplitButton>
  )
}
