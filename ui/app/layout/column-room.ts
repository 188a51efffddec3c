/*
 * Feeds the live window width, the UI scale and the state of the left panels into columnRoom, so
 * that components using these hooks follow each change.
 */
import { useSyncExternalStore } from 'react'
import { useDatabaseStore } from '@/core/stores/databases'
import { useEnvironmentStore } from '@/core/stores/environment'
import { usePackagesStore } from '@/core/stores/packages'
import { useThemeStore } from '@/core/themes/store'
import { columnRoom } from './sizes'

/**
 * Kept outside the hook, since useSyncExternalStore subscribes anew whenever it is given a
 * different function.
 */
function onWindowResize(listener: () => void) {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}

export const useWindowWidth = () => useSyncExternalStore(onWindowResize, () => window.innerWidth)

export function useColumnRoom() {
  const showsEnvironment = useEnvironmentStore((s) => s.isOpen)
  const showsPackages = usePackagesStore((s) => s.isOpen)
  const showsDatabases = useDatabaseStore((s) => s.isOpen)
  const uiScale = useThemeStore((s) => s.uiScale)
  // One open panel is enough for the left column to claim its width.
  return columnRoom(useWindowWidth(), uiScale, showsEnvironment || showsPackages || showsDatabases)
}
