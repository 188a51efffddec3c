/** What the four protocols share: the tool, the request, and the reading of a reply. */
import { type ProxyResponse, proxyFetch } from '@/core/proxy-fetch'
import { isText, member, textAt } from '@/core/records'
import type { ChatMessage } from '../store'

export type ToolCall = { id: string; code: string }

/** One send, as a protocol sees it. */
export type Exchange = {
  model: string
  systemPrompt: string
  messages: Pick<ChatMessage, 'role' | 'content'>[]
  signal?: AbortSignal
  /** Present when the model is offered the tool. Gives the text that goes back to it. */
  runTool?: (call: ToolCall) => Promise<string>
  /** The reply so far, over all passes. */
  reply: () => string
  /** Takes a piece of the reply; whatever is no text is passed over. */
  say: (piece: unknown) => void
  countTokens: (used: number) => void
}

export const EXECUTE_R_TOOL = {
  name: 'execute_r_code',
  description:
    "Execute R code in the user's live R session. Use this to inspect data, run calculations, create visualizations, " +
    'or perform any R operations. The output (including print/cat output and errors) will be returned to you.',
  parameters: {
    type: 'object',
    properties: { code: { type: 'string', description: 'The R code to execute' } },
    required: ['code'],
  },
}

export const FUNCTION_TOOLS = [{ type: 'function', function: EXECUTE_R_TOOL }]

export const withSystemMessage = ({ systemPrompt, messages }: Exchange): object[] => [
  { role: 'system', content: systemPrompt },
  ...messages,
]

export function parsedOrNothing(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}

type Endpoint = {
  url: string
  headers?: Record<string, string>
  /** Whether the service gives its reason in plain text where it sends no document. */
  refusesInText?: boolean
}

const LONGEST_REASON = 200

export async function post({ url, headers, refusesInText }: Endpoint, body: object, signal?: AbortSignal) {
  const response = await proxyFetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    signal,
  })
  if (response.ok) return response
  const refusal = await response.text()
  unlessFailed(parsedOrNothing(refusal))
  throw new Error(`HTTP ${response.status}${refusesInText ? `: ${refusal.slice(0, LONGEST_REASON)}` : ''}`)
}

/** A service that fails after it has sent its status can only say so in the body. */
export function unlessFailed(document: unknown): unknown {
  const error = member(document, 'error')
  if (!error) return document
  throw new Error(isText(error) ? error : textAt(error, 'message') || JSON.stringify(error))
}

const CUT = 'The reply reached its greatest length'
const REFUSED = 'The model refused to answer'

/** A reply that ends so may lack its second half, or hold no text at all. */
const BREAKS: Readonly<Record<string, string>> = {
  max_tokens: CUT,
  length: CUT,
  model_context_window_exceeded: "The conversation has filled the model's context window",
  refusal: REFUSED,
  content_filter: REFUSED,
}

export function unlessBroken(stopReason: string): void {
  const reason = BREAKS[stopReason]
  if (reason) throw new Error(`${reason} (${stopReason})`)
}

async function* linesOf(response: ProxyResponse): AsyncGenerator<string> {
  const reader = response.body.getReader()
  const decoder = new TextDecoder()
  let carried = ''
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    const lines = (carried + decoder.decode(chunk.value, { stream: true })).split('\n')
    carried = lines.pop() ?? ''
    yield* lines
  }
  yield carried + decoder.decode()
}

const OTHER_EVENT_LINE = /^(event|id|retry)?:/

/**
 * The JSON documents of a streamed body, one to each line that begins with `prefix`. An event-stream parser would join
 * neighbouring "data:" lines, and drop a last one that no blank line follows.
 */
export async function* documentsOf(response: ProxyResponse, prefix: 'data:' | ''): AsyncGenerator<unknown> {
  // Some services report a failure outside of the events, as a document of one or more lines.
  let bare = ''
  for await (const line of linesOf(response)) {
    if (line.startsWith(prefix)) {
      const document = parsedOrNothing(line.slice(prefix.length).trim())
      if (document !== undefined) yield unlessFailed(document)
    } else if (line.startsWith('error:')) {
      // llama.cpp's own field, for instance for a prompt that exceeds the context window.
      unlessFailed({ error: parsedOrNothing(line.slice('error:'.length)) })
    } else if (!OTHER_EVENT_LINE.test(line)) {
      bare += line
    }
  }
  unlessFailed(parsedOrNothing(bare))
}
