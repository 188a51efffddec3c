/*
 * An icon button whose icon spins while `busy`; it isn't disabled then, so `onClick` can run
 * again.
 */
import { RefreshCw } from 'lucide-react'
import { cn } from './cn'
import { IconButton } from './IconButton'

type RefreshButtonProps = { label?: string; busy?: boolean; onClick(): void }

export function RefreshButton({ label = 'Refresh', busy, onClick }: RefreshButtonProps) {
  return <IconButton icon={RefreshCw} label={label} iconClassName={cn(busy && 'animate-spin')} onClick={onClick} />
}
