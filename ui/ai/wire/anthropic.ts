import type { ProxyResponse } from '@/core/proxy-fetch'
import { elements, member, numberAt, textAt } from '@/core/records'
import { documentsOf, EXECUTE_R_TOOL, type Exchange, post, unlessBroken, unlessFailed } from './exchange'

const { parameters: input_schema, ...TOOL } = EXECUTE_R_TOOL

async function readStream(response: ProxyResponse, { say, countTokens }: Exchange): Promise<void> {
  let inputTokens = 0
  for await (const event of documentsOf(response, 'data:')) {
    const type = member(event, 'type')
    const outputTokens = numberAt(event, 'usage', 'output_tokens')
    if (type === 'message_start') inputTokens = numberAt(event, 'message', 'usage', 'input_tokens') ?? inputTokens
    if (type === 'message_delta' && outputTokens) countTokens(inputTokens + outputTokens)
    if (type === 'content_block_delta' && member(event, 'delta', 'type') === 'text_delta') {
      say(member(event, 'delta', 'text'))
    }
    if (type === 'message_delta') unlessBroken(textAt(event, 'delta', 'stop_reason'))
  }
}

export async function sendAnthropic(exchange: Exchange, key: string): Promise<void> {
  const { model, systemPrompt: system, signal, runTool, say, countTokens } = exchange
  const endpoint = {
    url: 'https://api.anthropic.com/v1/messages',
    headers: { 'x-api-key': key, 'anthropic-version': '2023-06-01' },
  }
  const messages: object[] = [...exchange.messages]
  const tools = runTool && [{ ...TOOL, input_schema }]
  const ask = () => post(endpoint, { model, max_tokens: 16_000, system, messages, stream: !runTool, tools }, signal)
  if (!runTool) return readStream(await ask(), exchange)

  let [inputTokens, outputTokens] = [0, 0]
  for (;;) {
    const reply = unlessFailed(await (await ask()).json())
    inputTokens = numberAt(reply, 'usage', 'input_tokens') ?? inputTokens
    outputTokens += numberAt(reply, 'usage', 'output_tokens') ?? 0
    countTokens(inputTokens + outputTokens)

    const content = elements(member(reply, 'content'))
    const blocks = (type: string) => content.filter((block) => member(block, 'type') === type)
    for (const block of blocks('text')) say(member(block, 'text'))
    const calls = blocks('tool_use')
    const stopReason = textAt(reply, 'stop_reason')
    unlessBroken(stopReason)
    if (stopReason !== 'tool_use' || calls.length === 0) return

    const results = []
    for (const call of calls) {
      const id = textAt(call, 'id')
      const output = await runTool({ id, code: textAt(call, 'input', 'code') })
      results.push({ type: 'tool_result', tool_use_id: id, content: output })
    }
    messages.push({ role: 'assistant', content }, { role: 'user', content: results })
  }
}
