/*
 * Builds the settings window out of folding sections, each filled by a component that reads and
 * stores its own settings. The dialog holds no setting itself: whether it is open belongs to the
 * caller, and closing only has to make sure that a field being edited gets its blur first. The two
 * key sections use one picker with different definition lists. The version badge beside the title
 * keeps its own state for the history dialog that it opens.
 */
import { Bot, CircleHelp, Cpu, Globe, KeyRound, Map as MapIcon, Palette } from 'lucide-react'
import { useState } from 'react'
import { IconButton } from '@/core/components/IconButton'
import { Modal } from '@/core/components/Modal'
import { AiProviderSettings } from './AiProviderSettings'
import { API_KEY_DEFS, BASEMAP_API_DEFS } from './key-definitions'
import { ApiKeysPicker } from './key-fields'
import { SettingsSection, SubLabel } from './parts'
import { RVersionPicker } from './RVersionPicker'
import { AttributePopupToggle, CrsSettings, InitialExtentPicker } from './spatial-sections'
import { ThemePicker } from './ThemePicker'
import { VersionHistoryDialog } from './VersionHistoryDialog'
import { APP_VERSION } from './version-history'

/** Every control stores its setting as it changes, so there is nothing to confirm. */
export function SettingsDialog({ open, onOpenChange }: { open: boolean; onOpenChange(open: boolean): void }) {
  // The order counts. Calling blur runs the field's blur handler at once, while the field is still
  // mounted; a latitude typed just before closing is clamped and saved that way. Only inputs need
  // this, as the selects and buttons in these sections store their value on change or click.
  function close() {
    // Some fields save when they lose the focus, and one that is removed never does.
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.blur()
    onOpenChange(false)
  }

  return (
    <Modal
      open={open}
      onClose={close}
      title="Settings"
      titleAside={<VersionBadge />}
      subtitle="Configure Tervik — expand a section to see its options"
      className="w-130"
      bodyClassName="divide-y p-0"
    >
      <SettingsSection icon={Palette} title="Appearance" description="Theme and visual style" defaultOpen>
        <ThemePicker />
      </SettingsSection>
      <SettingsSection icon={Cpu} title="R Backend" description="Which R installation powers Tervik">
        <p className="text-soft">
          Tervik runs its analysis on an R back end. Pick below which R installation powers it, or use “Browse for
          Rscript…” to point Tervik at a specific Rscript executable. Your choice is saved and R restarts against it.
        </p>
        <RVersionPicker />
      </SettingsSection>
      <SettingsSection icon={Globe} title="Spatial Editor" description="Map extent, drawing, and coordinate systems">
        <SubLabel>Initial Spatial Extent</SubLabel>
        <InitialExtentPicker />
        <SubLabel>Drawing</SubLabel>
        <AttributePopupToggle />
        <SubLabel>Coordinate Reference Systems</SubLabel>
        <CrsSettings />
      </SettingsSection>
      <SettingsSection icon={MapIcon} title="Basemaps" description="Access tokens for basemap tile providers">
        <ApiKeysPicker definitions={BASEMAP_API_DEFS} />
      </SettingsSection>
      <SettingsSection icon={KeyRound} title="Data API Keys" description="Keys for external data sources">
        <ApiKeysPicker definitions={API_KEY_DEFS} />
      </SettingsSection>
      <SettingsSection icon={Bot} title="AI Assistant" description="AI provider and model configuration">
        <AiProviderSettings />
      </SettingsSection>
    </Modal>
  )
}

/**
 * The number shown comes from the first entry of the version history, so it needs no edit here
 * when a release is added.
 */
function VersionBadge() {
  // The history dialog has no open property. It exists only while this is true, and its close
  // callback unmounts it without touching the settings dialog's own open state.
  const [showsHistory, setShowsHistory] = useState(false)
  return (
    <>
      <span className="rounded border px-1.5 text-2xs text-muted">Tervik v{APP_VERSION}</span>
      <IconButton
        icon={CircleHelp}
        label="View version history"
        className="-ml-1"
        onClick={() => setShowsHistory(true)}
      />
      {showsHistory && <VersionHistoryDialog onClose={() => setShowsHistory(false)} />}
    </>
  )
}
