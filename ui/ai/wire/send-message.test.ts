/*
 * Runs sendMessage against a stubbed proxy that serves prepared answers, and checks both what the
 * caller is told and what was requested. A table gives each of four protocols its expected
 * request, the pieces of a streamed reply and a tool exchange of two passes, and one group of
 * tests goes through it. The tests after it cover cases of single protocols, such as endings that
 * cut a reply short, errors outside of the events, and default settings. Answers are used up in
 * order, one for each request.
 */
import { describe, expect, test, vi } from 'vitest'
import { type Answer, byteByByte, stubProxy } from '../../../tests/support/proxy'
import { chatMessage } from '../store'
import type { ToolCall } from './exchange'
import { type SendMessageOptions, sendMessage } from './send-message'

const line = (document: object) => `${JSON.stringify(document)}\n`
/**
 * Puts an event line before each payload, ends lines with CRLF and leaves no blank line between
 * events, so a reader has to go by the data lines alone.
 */
const events = (...payloads: object[]) =>
  payloads.map((payload) => `event: x\r\ndata: ${JSON.stringify(payload)}\r\n`).join('')

function send(options: Partial<SendMessageOptions>, ...answers: (string | Answer)[]) {
  const { stream } = stubProxy(() => {
    // Once the answers are used up, a further request gets status 500, so a loop that runs on
    // fails its test. An empty string is still an answer: a stream that holds nothing.
    const answer = answers.shift() ?? byteByByte('{}', 500)
    return typeof answer === 'string' ? byteByByte(answer) : answer
  })
  const chunks: string[] = []
  const onUsage = vi.fn()
  const onToolCall = vi.fn(async ({ code }: ToolCall) => `ran ${code}`)
  const reply = sendMessage({
    provider: 'jan',
    model: 'm',
    apiKey: 'key',
    localUrl: 'http://h/',
    contextSize: 99,
    messages: [chatMessage('user', 'Hi'), chatMessage('assistant', 'Yes?'), chatMessage('user', 'Go')],
    systemPrompt: 'Be brief',
    autoPilot: false,
    onChunk: (text) => chunks.push(text),
    onUsage,
    onToolCall,
    ...options,
  })
  // Parses the text that was sent, so messages pushed to the same array later do not show up in
  // earlier requests.
  const requests = () => stream.mock.calls.map(([request]) => ({ ...request, body: JSON.parse(request.body ?? '') }))
  // `chunks` and `usage` are live arrays that fill up during the send. `flat` makes a copy, so the
  // calls have to be fetched by a function after the reply. A test that passes its own
  // `onToolCall` does not fill them.
  return { reply, chunks, requests, usage: onUsage.mock.calls, calls: () => onToolCall.mock.calls.flat() }
}

const name = 'execute_r_code'
/**
 * Fixes just the beginning and the end of the tool's description, so its middle can be reworded.
 */
const description = expect.stringMatching(/^Execute R code in the user's live R session\. .* returned to you\.$/)
const parameters = {
  type: 'object',
  properties: { code: { type: 'string', description: 'The R code to execute' } },
  required: ['code'],
}
const functionTools = [{ type: 'function', function: { name, description, parameters } }]
const system = { role: 'system', content: 'Be brief' }
const chat = [
  { role: 'user', content: 'Hi' },
  { role: 'assistant', content: 'Yes?' },
  { role: 'user', content: 'Go' },
]

const textDelta = (text: string) => ({ type: 'content_block_delta', delta: { type: 'text_delta', text } })
/**
 * The thinking block and the blank text look dispensable, yet the follow-up request must hold all
 * five blocks unchanged. The blank one is also said, which is why this protocol has a greeting of
 * its own.
 */
const blocks = [
  { type: 'thinking', thinking: '', signature: 's' },
  { type: 'text', text: '\n' },
  { type: 'text', text: 'Look. ' },
  { type: 'tool_use', id: 'a', name, input: { code: '1' } },
  { type: 'tool_use', id: 'b', name, input: { code: '2' } },
]
const delta = (delta: object, finish_reason: string | null = null) => ({ choices: [{ delta, finish_reason }] })
/**
 * Without an id, JSON drops the field, so later pieces of a call are told apart by their index
 * alone.
 */
const callPiece = (index: number, piece: object, id?: string) => delta({ tool_calls: [{ index, id, function: piece }] })
const parts = (...parts: object[]) => ({ candidates: [{ content: { parts } }] })
/**
 * One call has an id and a signature beside it, the other has neither. Both parts must go back as
 * they came, and the second response must not gain an id.
 */
const geminiCalls = [
  { functionCall: { name, args: { code: '1' }, id: 'a' }, thoughtSignature: 's' },
  { functionCall: { name, args: { code: '2' } } },
]
const ollamaCalls = ['1', '2'].map((code) => ({ function: { name, arguments: { code } } }))

// biome-ignore format: one message to a line
const PROTOCOLS = [
  {
    provider: 'anthropic',
    url: 'https://api.anthropic.com/v1/messages',
    headers: { 'x-api-key': 'key', 'anthropic-version': '2023-06-01' },
    body: { model: 'm', max_tokens: 16_000, system: 'Be brief', messages: chat, stream: true },
    start: events({ type: 'message_start', message: { usage: { input_tokens: 10 } } }, textDelta('Grö')),
    end: events(textDelta('ße 🌍'), { type: 'message_delta', usage: { output_tokens: 5 } }),
    failure: events({ type: 'error', error: { message: 'Overloaded' } }),
    greeting: '\nLook. ',
    passes: [
      line({ content: blocks, stop_reason: 'tool_use', usage: { input_tokens: 10, output_tokens: 5 } }),
      line({ content: [{ type: 'text', text: 'Done.' }, blocks[3]], stop_reason: 'end_turn', usage: { input_tokens: 22, output_tokens: 3 } }),
    ],
    ids: ['a', 'b'],
    followUp: {
      stream: false,
      tools: [{ name, description, input_schema: parameters }],
      messages: [
        ...chat,
        { role: 'assistant', content: blocks },
        { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'a', content: 'ran 1' }, { type: 'tool_result', tool_use_id: 'b', content: 'ran 2' }] },
      ],
    },
  },
  {
    provider: 'openai',
    url: 'https://api.openai.com/v1/chat/completions',
    headers: { Authorization: 'Bearer key' },
    body: { model: 'm', messages: [system, ...chat], stream: true, stream_options: { include_usage: true } },
    start: `\ufeffdata:${line({ ...delta({ content: 'Grö' }), error: null })}: comment\ndata: {"cut\ndata: [DONE]\n`,
    end: events(delta({ content: 'ße 🌍' }, 'stop'), { choices: [], usage: { total_tokens: 15 } }),
    failure: events({ error: { message: 'Overloaded' } }),
    passes: [
      events(
        delta({ content: 'Look. ' }),
        callPiece(1, { name, arguments: '{"code":"2"}' }, 'b'),
        callPiece(0, { name, arguments: '{"co' }, 'a'),
        callPiece(0, { arguments: 'de":' }),
        callPiece(0, { arguments: '"1"}' }),
        delta({}, 'tool_calls'),
        { usage: { total_tokens: 15 } },
      ),
      events(delta({ content: 'Done.' }, 'stop'), { usage: { total_tokens: 30 } }),
    ],
    ids: ['a', 'b'],
    followUp: {
      tools: functionTools,
      messages: [
        system,
        ...chat,
        { role: 'assistant', content: 'Look. ', tool_calls: [
          { id: 'a', type: 'function', function: { name, arguments: '{"code":"1"}' } },
          { id: 'b', type: 'function', function: { name, arguments: '{"code":"2"}' } },
        ] },
        { role: 'tool', tool_call_id: 'a', content: 'ran 1' },
        { role: 'tool', tool_call_id: 'b', content: 'ran 2' },
      ],
    },
  },
  {
    provider: 'google',
    url: 'https://generativelanguage.googleapis.com/v1beta/models/m:streamGenerateContent?alt=sse',
    headers: { 'x-goog-api-key': 'key' },
    body: {
      systemInstruction: { parts: [{ text: 'Be brief' }] },
      contents: [{ role: 'user', parts: [{ text: 'Hi' }] }, { role: 'model', parts: [{ text: 'Yes?' }] }, { role: 'user', parts: [{ text: 'Go' }] }],
    },
    start: events({ ...parts({ text: 'Grö' }), usageMetadata: { totalTokenCount: 0 } }),
    end: events({ ...parts({ text: 'ße 🌍' }), usageMetadata: { totalTokenCount: 15 } }),
    failure: events({ error: { code: 503, message: 'Overloaded' } }),
    passes: [
      events({ ...parts({ text: 'Look. ' }, ...geminiCalls), usageMetadata: { totalTokenCount: 15 } }),
      events({ ...parts({ text: 'Done.' }), usageMetadata: { totalTokenCount: 30 } }),
    ],
    ids: [name, name],
    followUp: {
      tools: [{ functionDeclarations: [{ name, description, parameters }] }],
      contents: [
        ...chat.map(() => expect.anything()),
        { role: 'model', parts: geminiCalls },
        { role: 'user', parts: [{ functionResponse: { id: 'a', name, response: { output: 'ran 1' } } }, { functionResponse: { name, response: { output: 'ran 2' } } }] },
      ],
    },
  },
  {
    provider: 'ollama',
    url: 'http://h/api/chat',
    headers: {},
    body: { model: 'm', messages: [system, ...chat], stream: true },
    start: `${line({ message: { content: 'Grö' }, prompt_eval_count: 1, eval_count: 1 })}\n`,
    end: line({ message: { content: 'ße 🌍' }, done: true, prompt_eval_count: 10, eval_count: 5 }),
    failure: line({ error: 'Overloaded' }),
    passes: [
      line({ message: { content: 'Look. ', tool_calls: ollamaCalls }, prompt_eval_count: 10, eval_count: 5 }),
      line({ message: { content: 'Done.' }, prompt_eval_count: 27, eval_count: 3 }),
    ],
    ids: [name, name],
    followUp: {
      stream: false,
      tools: functionTools,
      messages: [
        system,
        ...chat,
        { role: 'assistant', content: 'Look. ', tool_calls: ollamaCalls },
        { role: 'tool', content: 'ran 1' },
        { role: 'tool', content: 'ran 2' },
      ],
    },
  },
]

// `wire` gathers what the tests feed in and expect beyond the first request. `start`, `failure`
// and `end` are pieces of one stream that the tests join in different ways.
describe.each(PROTOCOLS)('$provider', ({ provider, url, headers, body, ...wire }) => {
  test('streams text and usage, also from a last line that nothing ends', async () => {
    // Trimming takes the line break off the last line, which must be read all the same. OpenAI's
    // start also holds a byte order mark, a comment, a payload cut short and an early `[DONE]`,
    // none of which may end the reply or spoil its text.
    const sent = send({ provider }, wire.start + wire.end.trimEnd())
    expect(await sent.reply).toBe('Größe 🌍')
    expect(sent.chunks).toEqual(['Grö', 'ße 🌍'])
    // Usage is told once, with 99 from the context size in `send`. Gemini's first count of 0 and
    // the counts on Ollama's first line, which is not marked as done, must not be reported.
    expect(sent.usage).toEqual([[15, 99]])
    expect(sent.requests()).toEqual([
      { url, method: 'POST', headers: { 'Content-Type': 'application/json', ...headers }, body },
    ])
  })

  test('answers two calls of one pass in one request', async () => {
    const sent = send({ provider, autoPilot: true }, ...wire.passes)
    expect(await sent.reply).toBe(`${wire.greeting ?? 'Look. '}Done.`)
    // The exact list also shows that the tool_use block in Anthropic's second pass, which stops
    // with `end_turn`, is not run.
    expect(sent.calls()).toEqual(wire.ids.map((id, index) => ({ id, code: String(index + 1) })))
    // Counts are not added up over the passes: Ollama's second one reports 27 + 3 = 30, not 45.
    expect(sent.usage.flat()).toEqual([15, 99, 30, 99])
    // `followUp` replaces the fields in which the second request differs from a plain one. The
    // first request may hold anything, but there must be exactly two.
    expect(sent.requests().map((request) => request.body)).toEqual([expect.anything(), { ...body, ...wire.followUp }])
  })

  test('runs nothing unless autopilot is on', async () => {
    // The answers hold calls and `send` passes a tool handler, so the setting alone keeps the
    // calls from running.
    const sent = send({ provider }, ...wire.passes)
    await sent.reply
    expect(sent.calls()).toEqual([])
  })

  test('asks no more once it was stopped during a call', async () => {
    const stop = new AbortController()
    // `abort` returns nothing, and `String` turns that into the text a tool handler must give. The
    // handler itself succeeds, so the rejection has to come from the stopped signal before a
    // second request goes out.
    const onToolCall = async () => String(stop.abort())
    const sent = send({ provider, autoPilot: true, onToolCall, signal: stop.signal }, ...wire.passes)
    await expect(sent.reply).rejects.toMatchObject({ name: 'AbortError' })
    expect(sent.requests()).toHaveLength(1)
  })

  // The first two bodies give a reason, as an object with a message or as a bare string. The last
  // two give none, so the status is told.
  test.each([
    ['{"error":{"message":"No such model"}}', 'No such model'],
    ['{"error":"model not found"}', 'model not found'],
    ['<html>Bad Gateway</html>', 'HTTP 502'],
    ['{}', 'HTTP 502'],
  ])('says of an error status with %s: %s', async (body, told) => {
    // Google's service gives some of its reasons in plain text.
    const reason = provider === 'google' && told === 'HTTP 502' ? `HTTP 502: ${body}` : told
    // An Error as the expectation compares the whole message, where a string would accept a part
    // of it.
    await expect(send({ provider }, byteByByte(body, 502)).reply).rejects.toThrow(new Error(reason))
    // Autopilot makes Anthropic and Ollama ask for a whole reply instead of a stream, so the
    // refusal is tried on both ways.
    await expect(send({ provider, autoPilot: true }, byteByByte(body, 502)).reply).rejects.toThrow(new Error(reason))
  })

  test('fails on an error in the stream, after what came before it', async () => {
    // The end follows the failure to show that nothing is said any more once the error has been
    // read.
    const sent = send({ provider }, wire.start + wire.failure + wire.end)
    await expect(sent.reply).rejects.toThrow(new Error('Overloaded'))
    expect(sent.chunks).toEqual(['Grö'])
  })
})

// These two fetch whole replies in autopilot, so the check made on streamed documents does not
// cover them.
test.each(['anthropic', 'ollama'])('%s fails on an error in a reply that is not streamed', async (provider) => {
  await expect(send({ provider, autoPilot: true }, line({ error: 'No memory' })).reply).rejects.toThrow('No memory')
})

test('of a long refusal in plain text the beginning is told', async () => {
  // Of 1000 characters the message keeps the first 200.
  const sent = send({ provider: 'google' }, byteByByte('x'.repeat(1000), 400))
  await expect(sent.reply).rejects.toThrow(new Error(`HTTP 400: ${'x'.repeat(200)}`))
})

// The finish reason is `tool_calls`, but no piece of a call came. The empty list must end the
// loop, or a second request would go out without any results.
test('a pass that announces calls and holds none ends the send', async () => {
  const sent = send({ autoPilot: true }, events(delta({ content: 'Hm' }, 'tool_calls')))
  expect(await sent.reply).toBe('Hm')
  expect(sent.requests()).toHaveLength(1)
})

test('each pass carries all text so far, and arguments that are no JSON give empty code', async () => {
  const pass = (content: string) =>
    events(delta({ content }), callPiece(0, { name, arguments: '{' }, 'a'), delta({}, 'tool_calls'))
  // Three passes call the tool and the empty fourth answer ends the send.
  const sent = send({ autoPilot: true }, pass(''), pass('A'), pass('B'), '')
  await sent.reply
  // The fourth request holds the whole history; `slice(4)` drops the system message and the three
  // of the chat. What is left is three pairs of assistant and tool messages. The first pass said
  // nothing, so its content is missing, and the third said "B" but carries "AB".
  const contents = sent
    .requests()[3]
    ?.body.messages.slice(4)
    .map(({ content }: { content?: string }) => content)
  expect(contents).toEqual([undefined, 'ran ', 'A', 'ran ', 'AB', 'ran '])
})

test('a local server without address or key is asked at its default, with a stand-in key', async () => {
  // An address of blanks is trimmed to nothing and counts as missing. `send` also passes `apiKey`,
  // which must not turn up in the header for a local server.
  const sent = send({ localUrl: '  ' }, '')
  expect(await sent.reply).toBe('')
  expect(sent.requests()).toMatchObject([
    { url: 'http://localhost:1337/v1/chat/completions', headers: { Authorization: 'Bearer not-needed' } },
  ])
})

test('an unknown provider is asked nothing', async () => {
  const sent = send({ provider: 'other' })
  // The throw happens before any request, and since `sendMessage` is async it arrives as a
  // rejection.
  await expect(sent.reply).rejects.toThrow('Unsupported provider: other')
  expect(sent.requests()).toEqual([])
})

test.each(['max_tokens', 'refusal'])(
  'Anthropic: a reply that ends by %s fails, after what came of it',
  async (reason) => {
    // Hides the outer `delta` helper within this test.
    const delta = { type: 'message_delta', delta: { stop_reason: reason }, usage: { output_tokens: 5 } }
    const streamed = send({ provider: 'anthropic' }, events(textDelta('Half'), delta, { type: 'message_stop' }))
    await expect(streamed.reply).rejects.toThrow(reason)
    expect(streamed.chunks).toEqual(['Half'])
    // The same ending in a whole reply: its blocks hold two calls, and the stop reason must be
    // checked before either is run.
    const whole = send({ provider: 'anthropic', autoPilot: true }, line({ content: blocks, stop_reason: reason }))
    await expect(whole.reply).rejects.toThrow(reason)
    expect(whole.chunks).toEqual(['\n', 'Look. '])
    expect(whole.calls()).toEqual([])
  },
)

// The endings come in different places: beside the text, in a later payload without text, before a
// payload that holds only usage, or outside the candidates.
test.each([
  ['jan', 'length', events(delta({ content: 'Half' }), delta({}, 'length'), { usage: { total_tokens: 15 } })],
  ['openai', 'content_filter', events(delta({ content: 'Half' }, 'content_filter'))],
  ['google', 'MAX_TOKENS', events(parts({ text: 'Half' }), { candidates: [{ finishReason: 'MAX_TOKENS' }] })],
  ['google', 'SAFETY', events(parts({ text: 'Half' }), { promptFeedback: { blockReason: 'SAFETY' } })],
  ['ollama', 'length', line({ message: { content: 'Half' }, done: true, done_reason: 'length' })],
])('%s: a reply that ends by %s fails, after what came of it', async (provider, reason, body) => {
  // For Ollama this covers both the streamed and the whole reply.
  for (const autoPilot of [false, true]) {
    const sent = send({ provider, autoPilot }, body)
    await expect(sent.reply).rejects.toThrow(reason)
    expect(sent.chunks).toEqual(['Half'])
  }
})

// The field is sent only if the provider is OpenAI, the model is on its list and tools are
// offered. Each of the last three rows breaks one of these conditions.
test.each([
  ['openai', 'gpt-6-luna', true, 'none'],
  ['openai', 'gpt-6-luna', false, undefined],
  ['openai', 'gpt-4.1', true, undefined],
  ['localai', 'gpt-6-luna', true, undefined],
])('%s is sent %s with autopilot %s and reasoning effort %s', async (provider, model, autoPilot, effort) => {
  const sent = send({ provider, model, autoPilot }, '')
  await sent.reply
  expect(sent.requests()[0]?.body.reasoning_effort).toBe(effort)
})

// None of these errors stands in a data line: one is JSON spread over several lines after an
// event, one a bare line without a line break, one an `error:` field with `[DONE]` after it.
test.each([
  ['google', `${events(parts({ text: 'Half' }))}\n${JSON.stringify({ error: { message: 'Overloaded' } }, null, 2)}\n`],
  ['lmstudio', ': ping\n{"error":"Overloaded"}'],
  ['llamacpp', 'error: {"code":400,"message":"Overloaded"}\n\ndata: [DONE]\n\n'],
])('%s fails on an error outside of the events', async (provider, body) => {
  await expect(send({ provider }, body).reply).rejects.toThrow(new Error('Overloaded'))
})
