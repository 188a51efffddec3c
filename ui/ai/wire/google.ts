import type { ProxyResponse } from '@/core/proxy-fetch'
import { elements, member, numberAt, textAt } from '@/core/records'
import { hideSecrets } from '@/core/secrets'
import { documentsOf, EXECUTE_R_TOOL, type Exchange, post, statusOf } from './exchange'

const MODELS_URL = 'https://generativelanguage.googleapis.com/v1beta/models'

async function refusal(response: ProxyResponse): Promise<string> {
  // Masked before the cut, which would leave half a key that nobody knows again.
  const characters = [...hideSecrets(await response.text())]
  return `${statusOf(response)}: ${characters.slice(0, 200).join('')}`
}

/** Gives the function calls of the pass, as they came. */
async function readPass(response: ProxyResponse, { say, countTokens }: Exchange): Promise<unknown[]> {
  const calls = []
  for await (const payload of documentsOf(response, 'data:')) {
    const used = numberAt(payload, 'usageMetadata', 'totalTokenCount')
    if (used) countTokens(used)
    const [candidate] = elements(member(payload, 'candidates'))
    for (const part of elements(member(candidate, 'content', 'parts'))) {
      say(member(part, 'text'))
      calls.push(member(part, 'functionCall'))
    }
  }
  return calls.filter(Boolean)
}

export async function sendGoogle(exchange: Exchange, key: string): Promise<void> {
  const { model, systemPrompt, messages, signal, runTool } = exchange
  const url = `${MODELS_URL}/${model}:streamGenerateContent?${new URLSearchParams({ key, alt: 'sse' })}`
  const contents: object[] = messages.map(({ role, content }) => ({
    role: role === 'user' ? 'user' : 'model',
    parts: [{ text: content }],
  }))
  const tools = runTool && [{ functionDeclarations: [EXECUTE_R_TOOL] }]
  for (;;) {
    const body = { contents, systemInstruction: { parts: [{ text: systemPrompt }] }, tools }
    const calls = await readPass(await post({ url, refusal }, body, signal), exchange)
    if (!runTool || calls.length === 0) return

    const parts = []
    for (const call of calls) {
      const name = textAt(call, 'name')
      const output = await runTool({ id: name, code: textAt(call, 'args', 'code') })
      parts.push({ functionResponse: { name, response: { output } } })
    }
    contents.push({ role: 'model', parts: calls.map((functionCall) => ({ functionCall })) }, { role: 'user', parts })
  }
}
