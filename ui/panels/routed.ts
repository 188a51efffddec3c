import type { ServerResponse } from '@/core/r/protocol'
import { consoleError, echoCode, settled } from '@/core/r/run'

/** Shows a line that stands for what a route does. It is not run, and can't be recalled. */
export const logToConsole = (text: string) => echoCode(text, { history: false })

/** Shows `line`, has the route do the work, and tells a failure in the console: the line alone would look done. */
export async function runRouted<Fields>(line: string, request: () => Promise<ServerResponse<Fields>>) {
  logToConsole(line)
  const reply = await settled(request())
  if (!reply.success) consoleError(reply.error)
  return reply
}
