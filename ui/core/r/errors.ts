import { isAxiosError } from 'axios'

/** The server's own message, when the failure carries a reply with one. */
function replyError(failure: unknown): string | null {
  const error = isAxiosError<{ error?: unknown } | null>(failure) ? failure.response?.data?.error : null
  return typeof error === 'string' && error !== '' ? error : null
}

/** What everything that waited for R says when it crashes or quits. */
export const R_ENDED = 'R ended before it answered.'

export const hasREnded = (failure: unknown) =>
  isConnectionLost(failure) || (failure instanceof Error && failure.message === R_ENDED)

const plainText = (failure: unknown) => replyError(failure) ?? (hasREnded(failure) ? R_ENDED : null)

/** What to tell the user: R's message when there is one, else the failure's kind and message. */
export function errorText(failure: unknown): string {
  return plainText(failure) ?? String(failure)
}

/** Like `errorText`, without the kind: for a line beside a control. */
export function errorMessage(failure: unknown): string {
  return plainText(failure) ?? (failure instanceof Error ? failure.message : String(failure))
}

/** No connection could be made, or it broke before the reply. */
function isConnectionLost(failure: unknown): boolean {
  return isAxiosError(failure) && failure.code === 'ERR_NETWORK'
}

/** Repeats `request` up to `retries` more times while its connection gets lost. */
export async function retryOnLostConnection<T>(
  request: () => Promise<T>,
  { retries, delayMs }: { retries: number; delayMs: number },
): Promise<T> {
  for (let left = retries; ; left--) {
    try {
      return await request()
    } catch (failure) {
      if (left === 0 || !isConnectionLost(failure)) throw failure
      await new Promise((resolve) => setTimeout(resolve, delayMs))
    }
  }
}
