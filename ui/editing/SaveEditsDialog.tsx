/*
 * Lists the groups of staged edits with a checkbox each, and saves or discards the chosen ones.
 * Both buttons, and the link on a row, end in one function that takes an action and the group
 * keys, waits for idleness when the action needs it, and keeps the failures by group key. Each row
 * then shows its own failure. Once no groups are left and nothing is running, the dialog closes
 * itself.
 */
import { Check, Database, FileCode } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Button, CancelButton } from '@/core/components/Button'
import { ConfirmDialog } from '@/core/components/ConfirmDialog'
import { Checkbox, ErrorLine } from '@/core/components/fields'
import { Modal } from '@/core/components/Modal'
import { countsOf, type PendingEditGroup, usePendingEditGroups } from './pending-groups'
import { discardGroups, forgetGroups, type GroupFailures, needsR, saveGroups } from './staging/save-edits'
import { useWhenIdle } from './use-when-idle'

type GroupRowProps = {
  group: PendingEditGroup
  checked: boolean
  busy: boolean
  failure: string | undefined
  onCheck(checked: boolean): void
  /** Given when discarding was refused, which would otherwise leave no way to be rid of the edits. */
  onForget: (() => void) | undefined
}

function GroupRow({ group, checked, busy, failure, onCheck, onForget }: GroupRowProps) {
  // The source decides only the icon and the badge: anything but 'database' is shown as living in
  // the R environment.
  const inDatabase = group.meta.source === 'database'
  const Icon = inDatabase ? Database : FileCode
  return (
    <li>
      <Checkbox checked={checked} disabled={busy} onChange={onCheck} className="flex h-8 px-2.5 hover:bg-hover">
        <Icon className="size-3.5 text-muted" />
        <span className="truncate font-medium">{group.displayName}</span>
        <span className="ml-auto whitespace-nowrap text-muted">{countsOf(group)}</span>
        <span className="whitespace-nowrap rounded bg-hover px-1.5 text-2xs text-muted uppercase">
          {inDatabase ? 'db' : 'R env'}
        </span>
      </Checkbox>
      <ErrorLine className="px-2.5 pb-2">{failure}</ErrorLine>
      {failure && onForget && (
        <Button variant="link" size="xs" className="mx-1 mb-1.5" disabled={busy} onClick={onForget}>
          Drop these edits and leave the added rows in R
        </Button>
      )}
    </li>
  )
}

type Action = (keys: readonly string[]) => Promise<GroupFailures>

export function SaveEditsDialog({ open, onOpenChange }: { open: boolean; onOpenChange: (open: boolean) => void }) {
  const groups = usePendingEditGroups()
  // Holds what was unticked and not what is ticked, so a group that appears while the dialog is
  // mounted starts out checked.
  const [unchecked, setUnchecked] = useState<readonly string[]>([])
  const [busy, setBusy] = useState(false)
  const { isWaiting, whenIdle } = useWhenIdle(open)
  const [confirming, setConfirming] = useState(false)
  // The action is kept beside its failures because a row offers to forget its edits only when the
  // failed action was discardGroups, not after a failed save.
  const [outcome, setOutcome] = useState<{ action: Action; failures: GroupFailures } | null>(null)
  // With groups a, b and c and b unticked this gives a and c. A key left in unchecked after its
  // group is gone does no harm, since the filter starts from the present groups.
  const chosen = groups.map(({ key }) => key).filter((key) => !unchecked.includes(key))
  const cannotAct = busy || isWaiting || chosen.length === 0

  useEffect(() => {
    // Waiting for busy to end keeps the dialog open while an action is still emptying the groups.
    // Opening it with nothing staged closes it at once.
    if (open && !busy && groups.length === 0) onOpenChange(false)
    // The component can stay mounted while closed, so old failures would otherwise show again at
    // the next opening.
    if (!open) setOutcome(null)
  }, [open, busy, groups.length, onOpenChange])

  // Without keys it acts on the groups ticked in the render that made this function; the link on a
  // failed row passes just its own key.
  function run(action: Action, keys = chosen) {
    async function begin() {
      setBusy(true)
      setOutcome({ action, failures: await action(keys) })
      setBusy(false)
    }
    setConfirming(false)
    // busy is set only once begin runs, so until then isWaiting is what keeps the buttons and
    // checkboxes disabled.
    if (needsR(action, keys)) whenIdle(begin)
    else void begin()
  }
  // While an action runs this does nothing, so the dialog stays to show the outcome.
  const close = () => busy || onOpenChange(false)

  const footer = (
    <>
      <CancelButton disabled={busy} onClick={close} />
      <Button
        variant="outline"
        size="sm"
        className="text-error"
        disabled={cannotAct}
        onClick={() => setConfirming(true)}
      >
        Discard selected
      </Button>
      <Button type="submit" size="sm" autoFocus disabled={cannotAct}>
        <Check className="size-3.5" /> Save selected
      </Button>
    </>
  )
  return (
    <Modal
      open={open}
      title="Save Edits"
      className="w-120"
      onClose={close}
      onSubmit={() => run(saveGroups)}
      footer={footer}
    >
      <p className="mb-3 text-muted">
        Choose which objects' staged edits to write. Unchecked objects keep their edits staged.
      </p>
      <ul className="max-h-72 divide-y overflow-y-auto rounded-md border">
        {groups.length === 0 && <li className="px-2.5 py-1.75 text-muted">No staged edits.</li>}
        {groups.map((group) => (
          <GroupRow
            key={group.key}
            group={group}
            busy={busy || isWaiting}
            checked={chosen.includes(group.key)}
            failure={outcome?.failures[group.key]}
            onCheck={(checked) =>
              setUnchecked(checked ? unchecked.filter((key) => key !== group.key) : [...unchecked, group.key])
            }
            onForget={outcome?.action === discardGroups ? () => run(forgetGroups, [group.key]) : undefined}
          />
        ))}
      </ul>
      {confirming && (
        <ConfirmDialog
          destructive
          title="Discard Edits"
          confirmLabel="Discard"
          onConfirm={() => run(discardGroups)}
          onCancel={() => setConfirming(false)}
        >
          Discard staged edits for {chosen.length} object(s)? Geometry changes revert and rows added while drawing are
          deleted.
        </ConfirmDialog>
      )}
    </Modal>
  )
}
