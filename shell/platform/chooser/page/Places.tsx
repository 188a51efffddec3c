/*
 * Draws the column of shortcuts beside the list and visits the one that is clicked. A place is
 * highlighted only when its path is exactly the current folder, so inside a subfolder of Documents
 * none stands out for it.
 */
import { Download, FileText, HardDrive, House, type LucideIcon, Monitor } from 'lucide-react'
import { Button } from '@/core/components/Button'
import type { Place } from '../protocol'

const ICONS: Record<string, LucideIcon> = { Home: House, Desktop: Monitor, Documents: FileText, Downloads: Download }

type PlacesProps = { places: Place[]; current: string; onVisit(folder: string): void }

export function Places({ places, current, onVisit }: PlacesProps) {
  return (
    <nav aria-label="Places" className="flex w-40 flex-none flex-col gap-0.5 overflow-y-auto border-r bg-panel p-2">
      {places.map(({ name, path }) => {
        // Drives and the "Computer" root have no icon of their own and get the disk.
        const Icon = ICONS[name] ?? HardDrive
        return (
          <Button
            key={name}
            variant="ghost"
            size="sm"
            aria-current={path === current}
            className="justify-start gap-2 px-2 font-normal text-soft aria-[current=true]:bg-pick aria-[current=true]:text-fg"
            onClick={() => onVisit(path)}
          >
            <Icon className={path === current ? 'text-accent' : 'text-muted'} />
            {name}
          </Button>
        )
      })}
    </nav>
  )
}
