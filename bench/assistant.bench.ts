/*
 * Times how long the window takes to receive a streamed reply of 20,000 characters, with the
 * assistant panel open and with it closed. A local model server plays scripted answers: 25 short
 * exchanges fill the conversation first, then each measured reply arrives through an async
 * generator. For both kinds of text the closed run comes first and is the baseline for the open
 * one.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, test } from 'vitest'
import { type App, launchApp } from '../tests/support/app'
import { ask, assistant, connectModel, enableAutopilot, startAsking, toggleAssistant } from '../tests/support/assistant'
import { serveModel } from '../tests/support/model-server'
import { until } from '../tests/support/until'
import { report } from './figure'

/**
 * 20,000 / 5,000 makes pieces of 4 characters. One is due each millisecond, so a reply cannot end
 * before about five seconds.
 */
const [CHARACTERS, PIECES] = [20_000, 5000]

const ROW = '| Northland | 175,500 | 14.0 |\n'
const SECTION = `## Density

The **northern** regions are denser, as \`summary(nz)\` shows.

\`\`\`r
nz$density <- nz$Population / nz$Land_area # per km²
crowded <- subset(nz, density > 20 & Island == "North")
\`\`\`

| region | people | density |
|---|--:|--:|
${ROW.repeat(5)}
`

let app: App
beforeAll(async () => {
  app = await launchApp({ env: { no_proxy: '127.0.0.1' } })
})
afterAll(() => app?.close())

test('a long reply under fifty messages', async () => {
  const model = await serveModel()
  await connectModel(app, model.address)
  for (let exchange = 0; exchange < 25; exchange++) {
    model.script.push({ text: SECTION })
    await ask(app, 'And then?')
  }

  /** From the first piece until the window has taken in the last, which it shows by answering a tool call. */
  async function timeOfReply(markdown: string, isOpen: boolean): Promise<number> {
    const text = markdown.slice(0, CHARACTERS)
    const size = CHARACTERS / PIECES
    let start = 0
    async function* pieces() {
      // The panel closes once the reply is being read, after the question was asked, and stays
      // outside the time because the clock starts next.
      if (!isOpen) await toggleAssistant(app)
      start = performance.now()
      for (let piece = 0; piece < PIECES; piece++) {
        yield text.slice(piece * size, (piece + 1) * size)
        // Deadlines count from the start, not from the last piece, so sleeping too long does not
        // add up. A stream that has fallen behind skips the sleep and catches up.
        const early = start + piece + 1 - performance.now()
        if (early > 0) await sleep(early)
      }
    }
    const asked = model.requests.length
    model.script.push({ text: pieces(), code: [''] }, {})
    await startAsking(app, 'At length, please')
    // One request carries the question and the next the result of the tool call, hence two more
    // than before.
    await until('the end of the reply', () => model.requests.length === asked + 2)
    if (isOpen) await assistant(app).locator('[aria-busy="false"]').waitFor()
    const time = performance.now() - start
    if (!isOpen) await toggleAssistant(app)
    await assistant(app).locator('[aria-busy="false"]').waitFor()
    return time
  }

  await enableAutopilot(app)
  const replies = {
    'code and tables': SECTION.repeat(100),
    'one long table': SECTION.trimEnd().concat('\n', ROW.repeat(1000)),
  }
  for (const [name, markdown] of Object.entries(replies)) {
    const [closed, open] = [await timeOfReply(markdown, false), await timeOfReply(markdown, true)]
    const detail = `${open.toFixed(0)} ms against ${closed.toFixed(0)} ms with the panel closed`
    report({ name: `a reply in 5,000 pieces, ${name}`, value: open / closed, limit: 1.5, unit: 'times', detail })
  }
})
