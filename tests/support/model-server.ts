/**
 * A local model server that answers from a script, in both local protocols. It lasts for one test.
 *
 *     const model = await serveModel({ code: ['nrow(cars)'] }, { text: 'Fifty.' })
 *     await connectModel(app, model.address)
 *     await enableAutopilot(app)
 *     await ask(app, 'How many cars?')
 *     expect(model.toolResults()).toEqual(['[1] 50'])
 */
import type { ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { serve } from './web-server'

/** The answer to one request. */
export type Turn = {
  /** Whole, or in pieces that are sent as they come. */
  text?: string | AsyncIterable<string>
  /** One tool call for each. */
  code?: string[]
  /** A failure in the body, after the text. */
  error?: string
  /** The used tokens to report. */
  tokens?: number
}

export type ChatRequest = {
  model: string
  stream: boolean
  messages: { role: string; content?: string }[]
  tools?: unknown[]
}

const MODELS = ['tiny-model', 'large-model']
const CONTEXT_SIZE = 8000

const LISTINGS: Record<string, object> = {
  '/v1/models': { data: MODELS.map((id) => ({ id, context_length: CONTEXT_SIZE })) },
  '/api/tags': { models: MODELS.map((name) => ({ name })) },
}

const piecesOf = ({ text = [] }: { text?: Turn['text'] | string[] }) => (typeof text === 'string' ? [text] : text)

async function answerAsOpenAI(turn: Turn, response: ServerResponse): Promise<void> {
  const { code = [], error, tokens = 100 } = turn
  const send = (payload: object) => response.write(`data: ${JSON.stringify(payload)}\n\n`)
  for await (const content of piecesOf(turn)) send({ choices: [{ delta: { content } }] })
  if (error) return void send({ error: { message: error } })
  const tool_calls = code.map((code, index) => ({
    index,
    id: `call_${index}`,
    function: { name: 'execute_r_code', arguments: JSON.stringify({ code }) },
  }))
  send({ choices: [{ delta: { tool_calls }, finish_reason: code.length > 0 ? 'tool_calls' : 'stop' }] })
  send({ choices: [], usage: { total_tokens: tokens } })
  response.write('data: [DONE]\n\n')
}

async function answerAsOllama(turn: Turn, response: ServerResponse, { stream }: ChatRequest): Promise<void> {
  const { code = [], error, tokens = 100 } = turn
  const send = (line: object) => response.write(`${JSON.stringify(line)}\n`)
  let content = ''
  for await (const piece of piecesOf(turn)) {
    if (stream) send({ message: { content: piece }, done: false })
    else content += piece
  }
  const tool_calls = code.map((code) => ({ function: { name: 'execute_r_code', arguments: { code } } }))
  send(error ? { error } : { message: { content, tool_calls }, done: true, prompt_eval_count: tokens, eval_count: 0 })
}

/** Answers the chat requests with `turns`, in order. More can be pushed onto the script later. */
export async function serveModel(...script: Turn[]) {
  const requests: ChatRequest[] = []
  const address = await serve(async (request, response) => {
    if (request.method === 'GET') {
      const listing = LISTINGS[request.url ?? '']
      return response.writeHead(listing ? 200 : 404).end(JSON.stringify(listing))
    }
    const chat = (await json(request)) as ChatRequest
    requests.push(chat)
    const answer = request.url === '/api/chat' ? answerAsOllama : answerAsOpenAI
    await answer(script.shift() ?? { error: 'The script has ended' }, response, chat)
    response.end()
  })
  const lastMessages = () => requests.at(-1)?.messages ?? []
  const contentsOf = (wanted: string) =>
    lastMessages().flatMap(({ role, content = '' }) => (role === wanted ? [content.trim()] : []))
  return {
    address,
    script,
    requests,
    /** These three tell of the last request. */
    systemPrompt: () => contentsOf('system').join(),
    toolResults: () => contentsOf('tool'),
    conversation: () => lastMessages().slice(1),
  }
}

/** A text whose second half waits for `release`. */
export function heldText(first: string, second: string) {
  let release = () => {}
  const released = new Promise<void>((resolve) => {
    release = resolve
  })
  async function* pieces() {
    yield first
    await released
    yield second
  }
  return { text: pieces(), release }
}
