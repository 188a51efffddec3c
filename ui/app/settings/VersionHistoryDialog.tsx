/*
 * Shows the release list as a timeline in a dialog, in the order in which the history holds it.
 * The entry whose version equals the app's version is marked as the current one.
 */
import { History } from 'lucide-react'
import { cn } from '@/core/components/cn'
import { Modal } from '@/core/components/Modal'
import { APP_VERSION, type Release, VERSION_HISTORY } from './version-history'

/**
 * Mounted means shown: the owner has to stop rendering this when onClose is called.
 */
export function VersionHistoryDialog({ onClose }: { onClose(): void }) {
  return (
    <Modal
      onClose={onClose}
      title={
        <>
          <History className="text-accent" />
          Version History
        </>
      }
      subtitle="The story of Tervik, from the first release to today"
      className="h-[84vh] w-140"
    >
      <ol className="ml-2">
        {VERSION_HISTORY.map((release) => (
          <ReleaseItem key={release.version} {...release} />
        ))}
      </ol>
    </Modal>
  )
}

/**
 * The version is the React key of an item and the text is the key of a highlight, so versions must
 * be unique in the history and highlights unique within a release.
 */
function ReleaseItem({ version, date, title, summary, highlights }: Release) {
  // With 1.8 as the first entry of the history, only that item gets the filled dot and the badge;
  // 1.7 and older get the hollow dot.
  const isCurrent = version === APP_VERSION
  return (
    <li className="relative select-text border-l pb-6 pl-5 last:pb-0">
      <span
        className={cn(
          'absolute top-1 -left-[0.5px] size-3 -translate-x-1/2 rounded-full border-2',
          isCurrent ? 'border-accent bg-accent' : 'border-muted bg-panel',
        )}
      />
      <h3 className="flex flex-wrap items-baseline gap-x-1.5 text-sm">
        <span className="font-semibold">v{version}</span>
        <span>— {title}</span>
        {isCurrent && (
          <span className="rounded bg-pick px-1.5 font-medium text-2xs text-accent uppercase">Current</span>
        )}
        <span className="ml-auto text-2xs text-muted">{date}</span>
      </h3>
      <p className="mt-0.5 text-muted">{summary}</p>
      <ul className="mt-2 grid list-disc gap-1 pl-4 text-soft marker:text-accent">
        {highlights.map((highlight) => (
          <li key={highlight}>{highlight}</li>
        ))}
      </ul>
    </li>
  )
}
