/*
 * Speaks the chat completions protocol with whichever server the base URL names. Text goes out as
 * it streams in, while pieces of tool calls are gathered until the pass ends. The calls then run
 * one after another, and their results join the message list for the next request, until a pass
 * yields no calls.
 */
import type { ProxyResponse } from '@/core/proxy-fetch'
import { elements, member, numberAt, textAt } from '@/core/records'
import { withoutFinalSlash } from '../providers'
import {
  documentsOf,
  type Exchange,
  FUNCTION_TOOLS,
  parsedOrNothing,
  post,
  unlessBroken,
  withSystemMessage,
} from './exchange'

type Call = { id: string; type: 'function'; function: { name: string; arguments: string } }

/** Gives the calls with which the pass has ended. They arrive in pieces, told apart by an index. */
async function readPass(response: ProxyResponse, { say, countTokens }: Exchange): Promise<Call[]> {
  const calls = new Map<number, Call>()
  let finishReason = ''
  for await (const payload of documentsOf(response, 'data:')) {
    const used = numberAt(payload, 'usage', 'total_tokens')
    if (used !== undefined) countTokens(used)
    const [choice] = elements(member(payload, 'choices'))
    // Keeps the last reason seen, since a later payload may hold usage and no choice.
    finishReason = textAt(choice, 'finish_reason') || finishReason
    say(member(choice, 'delta', 'content'))
    for (const piece of elements(member(choice, 'delta', 'tool_calls'))) {
      const index = numberAt(piece, 'index') ?? 0
      const call: Call = calls.get(index) ?? { id: '', type: 'function', function: { name: '', arguments: '' } }
      call.id = textAt(piece, 'id') || call.id
      // Pieces are joined: `{"co`, `de":` and `"1"}` make `{"code":"1"}`. An id replaces the one
      // before it instead.
      call.function.name += textAt(piece, 'function', 'name')
      call.function.arguments += textAt(piece, 'function', 'arguments')
      calls.set(index, call)
    }
  }
  unlessBroken(finishReason)
  // Call 1 may arrive before call 0, hence the sort. Under another finish reason the gathered
  // calls are dropped.
  return finishReason === 'tool_calls' ? [...calls].sort(([a], [b]) => a - b).map(([, call]) => call) : []
}

/** `withTools` goes into requests that offer the tool. */
export async function sendOpenAICompatible(exchange: Exchange, baseUrl: string, key: string, withTools?: object) {
  const { model, signal, runTool, reply } = exchange
  const endpoint = {
    url: `${withoutFinalSlash(baseUrl)}/chat/completions`,
    headers: { Authorization: `Bearer ${key}` },
  }
  const messages = withSystemMessage(exchange)
  const offer = runTool && { tools: FUNCTION_TOOLS, ...withTools }
  for (;;) {
    const body = { model, messages, stream: true, stream_options: { include_usage: true }, ...offer }
    const calls = await readPass(await post(endpoint, body, signal), exchange)
    if (!runTool || calls.length === 0) return

    // Holds the text of the whole send so far, not of this pass alone; when empty, JSON leaves the
    // field out.
    messages.push({ role: 'assistant', content: reply() || undefined, tool_calls: calls })
    for (const { id, function: called } of calls) {
      const content = await runTool({ id, code: textAt(parsedOrNothing(called.arguments), 'code') })
      messages.push({ role: 'tool', tool_call_id: id, content })
    }
  }
}
