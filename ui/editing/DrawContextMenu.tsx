import { ContextMenu } from '@/core/components/ContextMenu'
import { useDrawPreviewStore } from './preview-store'

/** The right-click menu that the active tool offers. */
export function DrawContextMenu() {
  const menu = useDrawPreviewStore((state) => state.contextMenu)
  const close = useDrawPreviewStore((state) => state.closeContextMenu)
  return menu && <ContextMenu x={menu.x} y={menu.y} items={menu.items} onClose={close} />
}
