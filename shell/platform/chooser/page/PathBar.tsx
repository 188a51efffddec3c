/*
 * Shows where the user is and offers ways to leave: up to the parent, or to any folder on the
 * trail. It also has the switch for hidden files and, where allowed, the button for a new folder.
 * It keeps no state; clicks call the chooser, whose new listing then redraws the bar.
 */
import { ArrowUp, ChevronRight, Eye, FolderPlus } from 'lucide-react'
import { Fragment } from 'react'
import { Button } from '@/core/components/Button'
import { IconButton } from '@/core/components/IconButton'
import type { Chooser } from './use-chooser'

/**
 * Null for onNewFolder means that this dialog may not create folders, and the button is left out.
 */
export function PathBar({ chooser, onNewFolder }: { chooser: Chooser; onNewFolder: (() => void) | null }) {
  // At the root the trail has a single entry, so parent is undefined and the button for going up
  // is disabled.
  const { listing, parent, showsHidden } = chooser
  return (
    <header className="flex h-11 flex-none items-center gap-1 border-b bg-panel px-2">
      <IconButton
        large
        icon={ArrowUp}
        label="Parent folder (Alt+Up)"
        disabled={!parent}
        onClick={() => parent && chooser.visit(parent.path)}
      />
      {/* Reversed, so that a long path loses its beginning and not its end. */}
      <nav aria-label="Path" className="flex min-w-0 flex-1 flex-row-reverse overflow-hidden">
        <div className="flex flex-[1_0_auto] items-center">
          {listing.trail.map(({ name, path }, index) => (
            <Fragment key={path}>
              {index > 0 && <ChevronRight className="size-3 text-muted opacity-60" />}
              <Button
                variant="ghost"
                size="xs"
                className="last:font-semibold last:text-fg"
                onClick={() => chooser.visit(path)}
              >
                {name}
              </Button>
            </Fragment>
          ))}
        </div>
      </nav>
      <IconButton
        large
        icon={Eye}
        label="Show hidden files"
        active={showsHidden}
        onClick={() => chooser.setShowsHidden(!showsHidden)}
      />
      {onNewFolder && (
        <Button variant="ghost" size="xs" onClick={onNewFolder}>
          <FolderPlus />
          New Folder
        </Button>
      )}
    </header>
  )
}
