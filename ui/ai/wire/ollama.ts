/*
 * Talks to an Ollama server's chat endpoint in one of two ways. Without a tool runner, a single
 * request streams the reply line by line. With one, each reply is fetched whole, its calls are run
 * in order, and the grown message list is sent again until a reply calls nothing.
 */
import { elements, member, numberAt, textAt } from '@/core/records'
import { withoutFinalSlash } from '../providers'
import {
  documentsOf,
  type Exchange,
  FUNCTION_TOOLS,
  post,
  unlessBroken,
  unlessFailed,
  withSystemMessage,
} from './exchange'

export async function sendOllama(exchange: Exchange, baseUrl: string): Promise<void> {
  const { model, signal, runTool, say, countTokens } = exchange
  const endpoint = { url: `${withoutFinalSlash(baseUrl)}/api/chat` }
  const messages = withSystemMessage(exchange)
  const ask = () => post(endpoint, { model, messages, stream: !runTool, tools: runTool && FUNCTION_TOOLS }, signal)

  function count(document: unknown): void {
    const [read, written] = [numberAt(document, 'prompt_eval_count'), numberAt(document, 'eval_count')]
    // Needs both counts: 10 read and 5 written report 15, one alone reports nothing.
    if (read !== undefined && written !== undefined) countTokens(read + written)
  }

  if (!runTool) {
    for await (const line of documentsOf(await ask(), '')) {
      say(member(line, 'message', 'content'))
      if (member(line, 'done') === true) count(line)
      unlessBroken(textAt(line, 'done_reason'))
    }
    return
  }

  for (;;) {
    const reply = unlessFailed(await (await ask()).json())
    const content = textAt(reply, 'message', 'content')
    say(content)
    count(reply)
    // Stands after the text is said and before a call is run, so a broken reply shows its text but
    // runs nothing.
    unlessBroken(textAt(reply, 'done_reason'))
    const calls = elements(member(reply, 'message', 'tool_calls'))
    if (calls.length === 0) return

    messages.push({ role: 'assistant', content, tool_calls: calls })
    for (const call of calls) {
      const code = textAt(call, 'function', 'arguments', 'code')
      messages.push({ role: 'tool', content: await runTool({ id: textAt(call, 'function', 'name'), code }) })
    }
  }
}
