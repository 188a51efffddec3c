const TEN_MIN_S = 600

/** The status dot for an evaluation that has run for `seconds`, or for none. */
export function statusOf(seconds: number | null): { label: string; className: string } {
  if (seconds === null) return { label: 'Idle', className: 'bg-success' }
  if (seconds < TEN_MIN_S) return { label: `Running — ${seconds}s`, className: 'bg-[#f0883e]' }
  return {
    label: `Running — ${Math.floor(seconds / 60)}m ${seconds % 60}s (long running)`,
    className: 'animate-pulse bg-error',
  }
}
