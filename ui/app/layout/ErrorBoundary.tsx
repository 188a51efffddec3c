/*
 * Shows a plain fallback screen in place of its children once one of them throws while rendering.
 * React first calls getDerivedStateFromError, whose message switches render to the fallback, and
 * then componentDidCatch, which logs the error with its component stack. Errors in event handlers
 * or asynchronous code don't arrive here.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { errorMessage } from '@/core/r/errors'

// Plain elements in fixed colours: what failed may be the theme or a shared component.
const BUTTON = 'h-8 rounded-md border border-[#30363d] bg-[#161b22] px-4 text-[#ededed] hover:bg-[#21262d]'

/**
 * Null stands for no failure.
 */
type State = { message: string | null }

export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { message: null }

  static getDerivedStateFromError(error: unknown): State {
    return { message: errorMessage(error) }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[ErrorBoundary] Caught render error:', error, componentStack)
  }

  override render() {
    // Compared with null rather than tested for truth, so that an empty message still shows the
    // fallback. "Try again" sets null, which mounts the children anew; if they throw again, the
    // fallback returns.
    if (this.state.message === null) return this.props.children
    return (
      <div role="alert" className="flex h-full flex-col items-center justify-center gap-4 bg-[#0f1117] p-8 font-mono">
        <p className="text-[#f85149] text-base">Something went wrong rendering the UI.</p>
        <p className="wrap-anywhere max-w-150 select-text whitespace-pre-wrap text-[#8b949e]">{this.state.message}</p>
        <div className="flex gap-2">
          <button type="button" className={BUTTON} onClick={() => this.setState({ message: null })}>
            Try again
          </button>
          <button type="button" className={BUTTON} onClick={() => location.reload()}>
            Reload App
          </button>
        </div>
      </div>
    )
  }
}
