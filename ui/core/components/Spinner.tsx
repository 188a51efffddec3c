/*
 * A turning icon that screen readers announce as a loading status.
 */
import { LoaderCircle } from 'lucide-react'
import { cn } from './cn'

export function Spinner({ className }: { className?: string }) {
  return <LoaderCircle role="status" aria-label="Loading" className={cn('animate-spin text-muted', className)} />
}
