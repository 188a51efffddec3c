/*
 * Asks for an amount before a large import goes on, and passes it to `onChoose`. The probe tells
 * what the server can deliver; its own choices, description and unit are used where it has them,
 * and the rest is worked out from its page size and total and from the row limit. A choice button
 * answers at once, while the custom amount waits for the form to be submitted.
 */
import { useState } from 'react'
import { Button } from '@/core/components/Button'
import { Modal } from '@/core/components/Modal'
import { CountInput } from '../CountInput'
import type { CapacityChoice, CapacityProbe } from './contract'

type Props = { probe: CapacityProbe; rowLimit: number; onChoose(amount: number): void; onCancel(): void }

/**
 * A page of 1000 and a total of 25000 give the limits 10, 1000 and 25000. If the total is unknown,
 * the last one is `rowLimit`, and its note says so.
 */
function defaultChoices({ workingPageSize, total }: CapacityProbe, rowLimit: number): CapacityChoice[] {
  return [
    { label: 'First 10 rows', limit: 10, note: 'quick look' },
    { label: 'First chunk', limit: workingPageSize, note: `${workingPageSize.toLocaleString()} rows (one page)` },
    {
      label: 'All rows',
      limit: total ?? rowLimit,
      note:
        total === undefined
          ? `up to the row limit of ${rowLimit.toLocaleString()}`
          : `${total.toLocaleString()} rows, may be slow`,
    },
  ]
}

/**
 * Choices of the probe's own come first: with them the title is the same whether or not the pages
 * were reduced.
 */
function titleOf({ choices, reduced }: CapacityProbe): string {
  if (choices) return 'Large dataset'
  return reduced ? 'Server can’t return large pages' : 'Large result set'
}

/** Asks how much of a large result to import. */
export function CapacityDialog({ probe, rowLimit, onChoose, onCancel }: Props) {
  // Read from the probe on mounting only, after which the box belongs to the user. An empty list
  // of choices falls back to the page size too.
  const [amount, setAmount] = useState(probe.choices?.[0]?.limit ?? probe.workingPageSize)
  return (
    <Modal
      title={titleOf(probe)}
      onClose={onCancel}
      onSubmit={() => onChoose(amount)}
      className="top-[14vh] max-h-[80vh]"
      bodyClassName="grid gap-3"
      footer={
        <Button variant="outline" size="sm" onClick={onCancel}>
          Cancel import
        </Button>
      }
    >
      <p className="text-soft leading-relaxed">
        {probe.description ?? <Explanation {...probe} />} How much would you like to import?
      </p>
      <div className="grid gap-1">
        {(probe.choices ?? defaultChoices(probe, rowLimit)).map(({ label, limit, note }) => (
          <Button
            key={label}
            variant="outline"
            size="sm"
            className="h-8 justify-start gap-1"
            onClick={() => onChoose(limit)}
          >
            {label} {note && <span className="truncate font-normal text-muted">— {note}</span>}
          </Button>
        ))}
      </div>
      <div className="flex gap-2">
        <CountInput min={1} aria-label="Custom amount" className="w-28 flex-none" value={amount} onChange={setAmount} />
        <Button type="submit" size="sm" className="flex-1">
          Import {amount.toLocaleString()} {probe.unit ?? 'rows'}
        </Button>
      </div>
    </Modal>
  )
}

/**
 * Only a missing count reads "many"; a count of 0 is shown as 0.
 */
const bold = (count?: number) => <b className="font-semibold text-fg">{count?.toLocaleString() ?? 'many'}</b>

/**
 * Two reasons for asking: the server failed at the requested page size and a smaller one worked,
 * or the query matches more than one request returns. An unknown total drops its clause in the
 * first text and reads "many" in the second.
 */
function Explanation({ reduced, requestedPageSize, workingPageSize, total }: CapacityProbe) {
  return reduced ? (
    <>
      This resource’s server errors when asked for {requestedPageSize.toLocaleString()} detailed features at once.
      Tervik found it can reliably return {bold(workingPageSize)} rows per request
      {total !== undefined && <>, and this query matches {bold(total)} rows</>}.
    </>
  ) : (
    <>
      This query matches {bold(total)} rows — far more than one request returns. The server delivers up to{' '}
      {bold(workingPageSize)} rows per request.
    </>
  )
}
