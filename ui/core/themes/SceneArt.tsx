import { useMemo } from 'react'
import { sceneDataUri } from './scenes'

/** A theme's illustration, cut to cover the room that `className` gives it. */
export function SceneArt({ themeId, className = '' }: { themeId: string; className?: string }) {
  const source = useMemo(() => sceneDataUri(themeId), [themeId])
  return <img src={source} alt="" draggable={false} className={`pointer-events-none object-cover ${className}`} />
}
