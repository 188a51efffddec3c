/*
 * Holds a conversation with Gemini's streaming endpoint, one request for each pass of a loop. Text
 * and token counts go out while a pass is read; the parts that call the tool come back at its end.
 * Their results join the contents, which the next request sends whole, until a pass calls nothing
 * or there is no tool runner.
 */
import type { ProxyResponse } from '@/core/proxy-fetch'
import { elements, member, numberAt, textAt } from '@/core/records'
import { documentsOf, EXECUTE_R_TOOL, type Exchange, post } from './exchange'

const MODELS_URL = 'https://generativelanguage.googleapis.com/v1beta/models'

/** Gives the parts of the pass that call the tool. They go back as they came: some hold a signature beside the call. */
async function readPass(response: ProxyResponse, { say, countTokens }: Exchange): Promise<unknown[]> {
  const calls = []
  for await (const payload of documentsOf(response, 'data:')) {
    const used = numberAt(payload, 'usageMetadata', 'totalTokenCount')
    // Skips a count of 0 as well as a missing one.
    if (used) countTokens(used)
    const [candidate] = elements(member(payload, 'candidates'))
    for (const part of elements(member(candidate, 'content', 'parts'))) {
      say(member(part, 'text'))
      if (member(part, 'functionCall')) calls.push(part)
    }
    // Looked at after the parts, so text that comes with a bad ending is still said before the
    // throw. A blocked prompt gives its reason outside the candidate.
    const ending = textAt(candidate, 'finishReason') || textAt(payload, 'promptFeedback', 'blockReason')
    if (ending && ending !== 'STOP') throw new Error(`The model broke off its reply (${ending})`)
  }
  return calls
}

export async function sendGoogle(exchange: Exchange, key: string): Promise<void> {
  const { model, systemPrompt, messages, signal, runTool } = exchange
  const endpoint = {
    url: `${MODELS_URL}/${model}:streamGenerateContent?alt=sse`,
    headers: { 'x-goog-api-key': key },
    refusesInText: true,
  }
  const contents: object[] = messages.map(({ role, content }) => ({
    role: role === 'user' ? 'user' : 'model',
    parts: [{ text: content }],
  }))
  const tools = runTool && [{ functionDeclarations: [EXECUTE_R_TOOL] }]
  for (;;) {
    const body = { contents, systemInstruction: { parts: [{ text: systemPrompt }] }, tools }
    const calls = await readPass(await post(endpoint, body, signal), exchange)
    if (!runTool || calls.length === 0) return

    const results = []
    for (const call of calls) {
      // The id may be missing, and JSON then leaves it out of the response; the runner is given
      // the name instead.
      const [name, id] = [textAt(call, 'functionCall', 'name'), member(call, 'functionCall', 'id')]
      const output = await runTool({ id: name, code: textAt(call, 'functionCall', 'args', 'code') })
      results.push({ functionResponse: { id, name, response: { output } } })
    }
    contents.push({ role: 'model', parts: calls }, { role: 'user', parts: results })
  }
}
