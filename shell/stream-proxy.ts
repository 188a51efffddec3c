import { Agent, fetch } from 'undici'
import { BRIDGE, type StreamMeta, type StreamRequest, streamChannel } from './bridge/contract'
import { errorMessage } from './error-message'
import type { DesktopPlatform, Sender } from './platform/platform'

/** Node says only "fetch failed"; what went wrong stands in the cause, or in one cause for each address tried. */
function failureText(error: unknown): string {
  const cause = error instanceof Error ? error.cause : undefined
  const causes: unknown[] = cause instanceof AggregateError ? cause.errors : [cause]
  const details = causes.filter(Boolean).map(errorMessage).join('; ')
  return details ? `${errorMessage(error)}: ${details}` : errorMessage(error)
}

/** Makes web requests for the page, and hands each piece of the reply on as it arrives. */
export function registerStreamProxy(platform: DesktopPlatform): void {
  const controllers = new Map<string, AbortController>()
  // A local model may think for many minutes before its first word.
  const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 })

  async function relay(page: Sender, id: string, { url, method = 'GET', headers, body }: StreamRequest) {
    const controller = new AbortController()
    const cancel = () => controller.abort()
    controllers.set(id, controller)
    page.gone.addEventListener('abort', cancel)
    try {
      const response = await fetch(url, { method, headers, body, dispatcher, signal: controller.signal })
      const { ok, status, statusText } = response
      page.send(streamChannel('meta', id), { ok, status, statusText } satisfies StreamMeta)
      for await (const piece of response.body ?? []) page.send(streamChannel('chunk', id), piece)
      page.send(streamChannel('done', id))
    } catch (error) {
      page.send(streamChannel('error', id), failureText(error))
    } finally {
      controllers.delete(id)
      page.gone.removeEventListener('abort', cancel)
    }
  }

  platform.handleMessage(BRIDGE.ai.stream.channel, relay)
  platform.handleMessage(BRIDGE.ai.stream.abortChannel, (_page, id: string) => controllers.get(id)?.abort())
}
