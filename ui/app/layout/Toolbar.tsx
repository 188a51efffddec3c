/*
 * Draws the bar at the top of the window: groups of tool buttons on the left, settings and the
 * project menu on the right. The buttons come in three kinds: toggles that flip a panel's store,
 * buttons that open a dialog they own, and direct file actions. Panels are not drawn here; a
 * toggle only changes its store, and the layout follows that store.
 */
import {
  Bot,
  CircleHelp,
  Cloud,
  Database,
  FolderInput,
  FolderOpen,
  Globe,
  Image,
  Layers,
  type LucideIcon,
  Package,
  Save,
  SaveAll,
  Settings,
  Wrench,
} from 'lucide-react'
import { type ComponentType, type ReactNode, useState } from 'react'
import { type StoreApi, useStore } from 'zustand'
import { useAiStore } from '@/ai/store'
import { IconButton } from '@/core/components/IconButton'
import { useDatabaseStore } from '@/core/stores/databases'
import { useEditorStore } from '@/core/stores/editor'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import { useHelpStore } from '@/editor/help/store'
import { openScriptFile, saveTab, saveTabAs } from '@/editor/save-tab'
import { DataConnectorDialog } from '@/import/DataConnectorDialog'
import { LoadDataDialog } from '@/import/LoadDataDialog'
import { useSpatialStore } from '@/layers/spatial-store'
import { usePlottingStore } from '@/plots/store'
import { ToolboxDialog } from '@/toolbox/ToolboxDialog'
import { ProjectDropdown } from '../projects/ProjectDropdown'
import { RecordButton } from '../recording/RecordButton'
import { SettingsDialog } from '../settings/SettingsDialog'

export function Toolbar() {
  // The right group shrinks no further than its min-w-36. Below that, the missing width comes out
  // of Tools.
  return (
    <header className="flex h-9 flex-none items-center gap-3 border-b bg-panel pr-2 pl-3">
      <Tools />
      <div className="flex min-w-36 flex-1 items-center justify-end gap-0.5">
        <DialogButton icon={Settings} label="Settings" dialog={SettingsDialog} />
        <ProjectDropdown />
      </div>
    </header>
  )
}

/** In a narrow window the project's name gives way first, and then these scroll. */
function Tools() {
  return (
    <div className="flex h-full min-w-0 items-center gap-3 overflow-x-auto [scrollbar-width:none]">
      <h1 className="font-semibold tracking-tight">Tervik</h1>
      <Group>
        <PanelToggle icon={Layers} label="Toggle Environment" store={useEnvironmentStore} />
        <PanelToggle icon={Package} label="Toggle Packages" store={usePackagesStore} />
      </Group>
      <Group>
        <IconButton large icon={FolderOpen} label="Open File (Ctrl+O)" onClick={openScriptFile} />
        <SaveButtons />
      </Group>
      <Group>
        <LoadDataButton />
        <PanelToggle icon={Database} label="Toggle Database Connections" store={useDatabaseStore} />
        <DialogButton icon={Cloud} label="Data Connector" dialog={DataConnectorDialog} />
        <DialogButton icon={Wrench} label="Toolbox" dialog={ToolboxDialog} />
      </Group>
      <Group>
        <PanelToggle icon={Bot} label="AI Assistant" store={useAiStore} />
        <RecordButton />
        <PanelToggle icon={Globe} label="Toggle Spatial Editor" store={useSpatialStore} />
        <PanelToggle icon={Image} label="Toggle Plotting Preview" store={usePlottingStore} />
        <PanelToggle icon={CircleHelp} label="Help" store={useHelpStore} />
      </Group>
    </div>
  )
}

function Group({ children }: { children: ReactNode }) {
  return <div className="flex items-center gap-0.5">{children}</div>
}

/** What a grid shows is in R, or in a database, as soon as it is typed. */
function SaveButtons() {
  // The selector yields a boolean, so the buttons are drawn anew only when the answer changes, not
  // at each edit in the store. Without an active tab the comparison is false, and both buttons
  // stay enabled.
  const disabled = useEditorStore((s) => s.getActiveTab()?.type === 'data-viewer')
  return (
    <>
      <IconButton large icon={Save} label="Save (Ctrl+S)" disabled={disabled} onClick={() => saveTab()} />
      <IconButton large icon={SaveAll} label="Save As" disabled={disabled} onClick={() => saveTabAs()} />
    </>
  )
}

/**
 * What both kinds of button pass on to IconButton unchanged, by spreading the rest of their props.
 */
type Look = { icon: LucideIcon; label: string }
/**
 * A store may hold more than these two members. Without setState, a toggle can read and subscribe,
 * but changes the store only through its own toggleOpen.
 */
type PanelStore = Omit<StoreApi<{ isOpen: boolean; toggleOpen(): void }>, 'setState'>

function PanelToggle({ store, ...look }: Look & { store: PanelStore }) {
  const isOpen = useStore(store, (s) => s.isOpen)
  // The state is read at the click, so the component subscribes to isOpen alone.
  return <IconButton large {...look} active={isOpen} onClick={() => store.getState().toggleOpen()} />
}

/**
 * The contract for a dialog used with DialogButton: it is told whether it is open, and asks for a
 * change through onOpenChange instead of closing itself.
 */
type Dialog = ComponentType<{ open: boolean; onOpenChange(open: boolean): void }>

/**
 * Each button keeps the open state of its own dialog. The prop is renamed to a capital letter
 * because JSX takes a lower-case tag for an HTML element.
 */
function DialogButton({ dialog: Dialog, ...look }: Look & { dialog: Dialog }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <IconButton large {...look} onClick={() => setOpen(true)} />
      <Dialog open={open} onOpenChange={setOpen} />
    </>
  )
}

/** The database panel opens the same dialog, by asking for a file. */
function LoadDataButton() {
  // Null unless a file was asked for. The dialog is open when this is set or when the button was
  // clicked, and only a request gives it an initial path.
  const requestedFile = useDatabaseStore((s) => s.requestedLoadFile)
  const [open, setOpen] = useState(false)

  function onOpenChange(isOpen: boolean) {
    setOpen(isOpen)
    // Both sources have to be cleared on closing. After a request for a file, `open` is still
    // false and the dialog shows because of the request alone, so setOpen(false) by itself would
    // leave it on screen.
    if (!isOpen) useDatabaseStore.getState().setRequestedLoadFile(null)
  }

  return (
    <>
      <IconButton large icon={FolderInput} label="Load Data" onClick={() => setOpen(true)} />
      <LoadDataDialog
        open={open || requestedFile !== null}
        onOpenChange={onOpenChange}
        initialFilePath={requestedFile}
      />
    </>
  )
}
