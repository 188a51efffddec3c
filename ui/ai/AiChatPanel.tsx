/*
 * Draws a titled panel with a close button and a fixed placeholder text. The button calls the
 * store's `toggleOpen`; no message is sent or shown here.
 */
import { X } from 'lucide-react'
import { IconButton } from '@/core/components/IconButton'
import { Panel, PanelHeader } from '@/core/components/Panel'
import { Placeholder } from '@/core/components/Placeholder'
import { useAiStore } from './store'

export function AiChatPanel() {
  const toggleOpen = useAiStore((state) => state.toggleOpen)
  return (
    <Panel label="AI Assistant">
      <PanelHeader title="AI Assistant">
        <IconButton icon={X} label="Close panel" onClick={toggleOpen} />
      </PanelHeader>
      <Placeholder title="The assistant">It will chat with a model that sees the objects of your session.</Placeholder>
    </Panel>
  )
}
