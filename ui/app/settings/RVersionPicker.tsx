/*
 * Lets the user pick the R installation to run on and restarts R against it. Mounting detects the
 * installations together with the configured path, and the result fills the cards. A clicked card
 * and a browsed path go through the same chooser, which asks for confirmation when R is ready and
 * otherwise restarts at once. The status then runs from restarting to done or error, and the cards
 * and the browse button stay disabled until the restart has settled.
 */
import type { RInstallation } from '@shell/bridge/contract'
import { FolderOpen, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button } from '@/core/components/Button'
import { ChoiceCard } from '@/core/components/ChoiceCard'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { ErrorLine } from '@/core/components/fields'
import { reconnectToR } from '../lifecycle/connection'

const DONE_SHOWN_MS = 2500

type Choices = { installations: RInstallation[]; selected: string | null }
/**
 * A message exists only beside the error kind, so code has to check the kind before it can read
 * one.
 */
type Status = { kind: 'idle' | 'restarting' | 'done' } | { kind: 'error'; message: string }

const lists = (installations: RInstallation[], path: string) => installations.some((known) => known.path === path)

async function detectChoices(): Promise<Choices> {
  try {
    const [found, configured] = await Promise.all([
      desktopBridge.r.detectInstallations(),
      desktopBridge.r.getConfiguredPath(),
    ])
    // A configured path that detection missed gets a card of its own, at the top. With
    // /opt/r/Rscript configured and only /usr/bin/Rscript found, the list has two entries and the
    // first is selected. Without a configured path the first found one is selected.
    const unlisted = configured && !lists(found, configured) ? [{ path: configured, version: 'Configured path' }] : []
    return { installations: [...unlisted, ...found], selected: configured ?? found[0]?.path ?? null }
  } catch {
    // If either call fails, both results are dropped and the picker shows its line for an empty
    // list; browsing still works from there.
    return { installations: [], selected: null }
  }
}

async function switchR(path: string): Promise<Status> {
  try {
    await desktopBridge.r.setAndRestartR(path)
    return { kind: 'done' }
  } catch (failure) {
    // This result reaches the caller only after the finally block has run, so the window has tried
    // to reconnect before the outcome is shown.
    return { kind: 'error', message: failure instanceof Error ? failure.message : 'Failed to restart R' }
  } finally {
    // After a failure too: the former R is gone, and the window must not go on saying it is connected.
    await reconnectToR()
  }
}

export function RVersionPicker() {
  const [choices, setChoices] = useState<Choices | null>(null)
  const [status, setStatus] = useState<Status>({ kind: 'idle' })
  const [askedPath, setAskedPath] = useState<string | null>(null)

  // The void matters: React takes what an effect returns for its cleanup function, and a promise
  // is not one.
  useEffect(() => void detectChoices().then(setChoices), [])

  useEffect(() => {
    if (status.kind !== 'done') return
    const timer = setTimeout(() => setStatus({ kind: 'idle' }), DONE_SHOWN_MS)
    // If a new restart begins 1000 ms after a success, this cancels the timer. Otherwise it would
    // fire at 2500 ms and set the running restart back to idle, which enables the cards again.
    return () => clearTimeout(timer)
  }, [status])

  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on every render.
  if (!choices) return <p className="text-muted">Detecting R installations…</p>
  const { installations, selected } = choices
  const isRestarting = status.kind === 'restarting'

  /** The selected one can be chosen again: nothing else frees an R that hangs. */
  async function choose(path: string | null) {
    if (path === null) return
    if (await desktopBridge.r.isReady()) setAskedPath(path)
    else await restartWith(path)
  }

  async function restartWith(path: string) {
    setAskedPath(null)
    // A browsed path that has no card yet gets one, so the selection is visible. A listed path is
    // not added again, since the path is also the React key.
    const added = lists(installations, path) ? [] : [{ path, version: 'Custom path' }]
    setChoices({ installations: [...installations, ...added], selected: path })
    setStatus({ kind: 'restarting' })
    setStatus(await switchR(path))
  }

  return (
    <div className="flex flex-col gap-2">
      <ErrorLine>{installations.length === 0 && 'No R installations detected.'}</ErrorLine>
      {installations.map(({ path, version }) => (
        <ChoiceCard
          key={path}
          label={version}
          selected={path === selected}
          disabled={isRestarting}
          onClick={() => choose(path)}
        >
          <span className="truncate font-mono">{path}</span>
        </ChoiceCard>
      ))}
      <Button
        variant="outline"
        size="sm"
        className="self-start"
        disabled={isRestarting}
        onClick={() => desktopBridge.r.browseRscript().then(choose)}
      >
        <FolderOpen className="size-3.5" />
        Browse for Rscript…
      </Button>
      <StatusLine status={status} />
      {askedPath !== null && (
        <ConfirmDialog
          title="Restart R?"
          confirmLabel="Restart R"
          destructive
          onConfirm={() => restartWith(askedPath)}
          onCancel={() => setAskedPath(null)}
        >
          R ends, and every object that isn’t saved is lost.
        </ConfirmDialog>
      )}
    </div>
  )
}

function StatusLine({ status }: { status: Status }) {
  switch (status.kind) {
    case 'idle':
      return null
    case 'restarting':
      return (
        <p className="flex items-center gap-1.5 text-muted">
          <RefreshCw className="size-3.5 animate-spin" />
          Restarting R…
        </p>
      )
    case 'done':
      return <p className="text-success">R restarted successfully.</p>
    case 'error':
      return <ErrorLine>Error: {status.message}</ErrorLine>
  }
}
