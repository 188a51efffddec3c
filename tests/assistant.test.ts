/*
 * Drives the assistant panel of the running app from end to end, against a model server with
 * scripted replies. One app serves all the tests, and they must run in order: the first opens the
 * panel, the warning test switches on the autopilot that the tests after it need, and the last
 * begins with it still on. Most tests start a fresh server and an empty conversation, then compare
 * what the page shows with what the server was asked.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { type App, launchApp } from './support/app'
import {
  ask,
  assistant,
  assistantButton,
  connectModel,
  enableAutopilot,
  messageBox,
  replies,
  startAsking,
  toggleAssistant,
} from './support/assistant'
import { chooseInProjectMenu, consoleText, untilProjectIdle, userFile } from './support/core'
import { heldText, serveModel, type Turn } from './support/model-server'
import { until } from './support/until'
import { serve } from './support/web-server'

/**
 * Stored as an API key at launch. Where this text would be shown or sent, the tests expect eight
 * asterisks.
 */
const KEY = 'census-0123456789abcdef'

let app: App
beforeAll(async () => {
  // The test servers are local, so a proxy set in the environment must not get their requests.
  app = await launchApp({ userDataFiles: { 'api-keys.json': { census: KEY } }, env: { no_proxy: '127.0.0.1' } })
})
afterEach(() => expect(app.errors).toEqual([]))
// If the launch failed there is no app, and a second error from here would only distract from the
// first.
afterAll(() => app?.close())

const button = (name: string | RegExp) => assistantButton(app, name)
const errorLine = () => assistant(app).getByRole('alert').allTextContents()
const bubbles = () => assistant(app).locator('article').allInnerTexts()
const user = (content: string) => ({ role: 'user', content })

/**
 * Each request to the model uses up one turn, in the order given. Pressing New after connecting
 * gives the test an empty conversation, whatever the one before it left.
 */
async function newChat(turns: Turn[], provider?: 'Ollama' | 'LM Studio') {
  const model = await serveModel(...turns)
  await connectModel(app, model.address, provider)
  await button('New').click()
  return model
}

/** R code that keeps R busy until `release`. */
function heldCode() {
  // R and the test signal each other through these two files. The R code names them without a
  // folder, so it counts on app.dir being R's working directory.
  const [began, gate] = [join(app.dir, 'began'), join(app.dir, 'gate')]
  // Files left from an earlier call would open the gate at once, and untilBegun would return
  // before R had started.
  for (const file of [began, gate]) rmSync(file, { force: true })
  // The echoed code shows 6 * 111 and only its result shows 666, so 666 in the console proves that
  // the call ran to its end.
  return {
    code: 'invisible(file.create("began")); while (!file.exists("gate")) Sys.sleep(0.02); print(6 * 111)',
    untilBegun: () => until('R to begin', () => existsSync(began)),
    release: () => writeFileSync(gate, ''),
  }
}

async function openBareProject() {
  const path = join(app.dir, 'bare.tervikproj')
  // The function runs in the page and can't see the test's variables, so the path goes in as an
  // argument.
  await app.page.evaluate((path) => desktopBridge.project.pack(path, '{"version":2}', null), path)
  await chooseInProjectMenu(app, 'Load…')
  await app.chooseFile(path)
}

test('a cloud provider without a key says so, and the box keeps its text', async () => {
  await toggleAssistant(app)
  await assistant(app).getByText('No objects loaded yet').waitFor()
  await startAsking(app, 'Hello')
  await expect.poll(errorLine).toEqual(['Anthropic API key not set. Add it in Settings → AI Assistant.'])
  expect(await messageBox(app).inputValue()).toBe('Hello')
  expect(await bubbles()).toEqual([])
})

test('a question about an object brings its rows along, and the reply grows as it comes', async () => {
  // The bare cars3 prints "[1] 1 2 3", which the system prompt has to quote below.
  await app.run('cars2 <- cars; cars3 <- 1:3; cars3')
  const reply = heldText('They **speed**', ' up.')
  const model = await newChat([{ text: reply.text, tokens: 6000 }])
  await assistant(app).getByText('2 objects in environment').waitFor()

  await button('Select model').click()
  // Capitals, to show that the filter ignores case.
  await app.page.getByPlaceholder('Filter models...').fill('LARGE')
  await expect.poll(() => app.page.getByRole('option').allTextContents()).toEqual(['large-model'])
  await app.page.getByRole('option').click()
  await assistant(app).getByText('0/8.0K').waitFor()

  await messageBox(app).fill('What is with [')
  await expect.poll(() => assistant(app).getByRole('option').allTextContents()).toEqual(['cars2', 'cars3'])
  // While the list of objects is open, the arrows move through it and Enter takes cars2 without
  // sending. Shift+Enter then breaks the line.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp', 'Enter', 'Shift+Enter', '?']) await messageBox(app).press(key)
  // This Enter belongs to an input method that is still composing a character, so it must not
  // send. The "!" typed next would otherwise miss the message.
  await messageBox(app).dispatchEvent('keydown', { key: 'Enter', isComposing: true })
  await messageBox(app).press('!')
  await messageBox(app).press('Enter')

  // The second half is still held back, so this also shows that Markdown is rendered before the
  // reply is complete.
  await expect.poll(bubbles).toEqual(['What is with [cars2]\n?!', 'They speed'])
  expect(await messageBox(app).isDisabled()).toBe(true)
  reply.release()
  await expect.poll(() => replies(app).allInnerTexts()).toEqual(['They speed up.'])
  await assistant(app).getByText('6.0K/8.0K').waitFor()
  await assistant(app).locator('textarea:focus').waitFor()

  expect(model.requests).toMatchObject([{ model: 'large-model' }])
  const prompt = model.systemPrompt()
  expect(prompt.match(/^- `\w+`/gm)).toEqual(['- `cars2`', '- `cars3`'])
  expect(prompt).toContain('data.frame [50×2] — 50 obs. of 2 variables\n  columns: speed (numeric), dist (numeric)')
  expect(prompt).toContain('\n[1] 1 2 3\n\n## Referenced')
  // The exact match allows five of the 50 rows and nothing after them.
  expect(prompt.split('preview\n')[1]).toBe(
    '| speed | dist |\n| --- | --- |\n| 4 | 2 |\n| 4 | 10 |\n| 7 | 4 |\n| 7 | 22 |\n| 8 | 16 |',
  )
})

test('a stopped reply leaves nothing, and one that outlives its panel and its conversation lands alone', async () => {
  const [stopped, outliving] = [heldText('Long', ' story'), heldText('Short', ' one')]
  const model = await newChat([stopped, outliving, { text: 'Fine' }])
  await startAsking(app, 'One')
  await expect.poll(bubbles).toEqual(['One', 'Long'])
  await button('Stop').click()
  stopped.release()
  await startAsking(app, 'Two')
  // The stopped reply is gone, even though its server was released afterwards, but the question it
  // belonged to stays.
  await expect.poll(bubbles).toEqual(['One', 'Two', 'Short'])
  expect(await errorLine()).toEqual([])

  // The second reply is still running when its conversation is cleared and its panel closed and
  // reopened. Its bubble must survive both, without the questions before it.
  await button('New').click()
  await toggleAssistant(app)
  await toggleAssistant(app)
  await expect.poll(bubbles).toEqual(['Short'])
  outliving.release()
  await button('Send').waitFor()
  expect(await bubbles()).toEqual(['Short one'])
  await ask(app, 'Three')
  // The late reply is on the screen, but belongs to the old conversation and must not be sent with
  // the new one.
  expect(model.conversation()).toEqual([user('Three')])
})

test('a failure gives its reason, keeps what has arrived, and does not spoil the next send', async () => {
  await connectModel(app, await serve((request) => request.socket.destroy()))
  await button('New').click()
  await ask(app, 'One')
  // The word character after the colon demands a cause; a bare "fetch failed" would not pass.
  expect(await errorLine()).toEqual([expect.stringMatching(/^Error: fetch failed: \w/)])

  const model = await serveModel({ text: 'Half', error: `Out of memory at ${KEY}` }, { text: 'Whole' })
  await connectModel(app, model.address)
  expect(await ask(app, 'Two')).toBe('Half')
  expect(await errorLine()).toEqual(['Error: Out of memory at ********'])
  expect(await ask(app, 'Three')).toBe('Whole')
  expect(await errorLine()).toEqual([])
  // "One" never got a reply, so two user messages stand side by side. The half reply counts as the
  // assistant's turn, without its error.
  expect(model.conversation()).toEqual([
    user('One'),
    user('Two'),
    { role: 'assistant', content: 'Half' },
    user('Three'),
  ])
})

test('a reply is Markdown that fetches nothing and keeps to its bubble', async () => {
  // The 150 characters of "long " and the twelve columns of the table are too wide for a bubble,
  // which the scroll check below needs. The signs < and & would show a mistake in escaping when
  // the code is copied.
  const code = `f <- function(x) {\n  x < 1 & "${'long '.repeat(30)}"\n}`
  const row = (cell: string) => `|${` ${cell} |`.repeat(12)}`
  const text = [
    [row('column'), row('---'), row('1')].join('\n'),
    `\`\`\`r\n${code}\n\`\`\``,
    '[CRAN](https://example.org/cran) <img src="https://example.org/a.png"> ![a chart](https://example.org/?data=1)',
    '[nowhere](file:///etc/passwd)',
  ].join('\n\n')
  await newChat([{ text }])
  // The HTML image stays visible as text, and the Markdown image turns into a link with its
  // description, so neither loads anything.
  expect(await ask(app, '**as typed**')).toContain('<img src="https://example.org/a.png"> a chart')
  expect((await bubbles())[0]).toBe('**as typed**')
  expect(await assistant(app).locator('img').count()).toBe(0)
  expect(await replies(app).getByRole('link', { name: 'a chart' }).getAttribute('href')).toContain('?data=1')
  // The file address is missing here: its text may be shown, but not as a link.
  expect(await replies(app).getByRole('link').allTextContents()).toEqual(['CRAN', 'a chart'])
  expect(await replies(app).locator('.hljs-keyword').textContent()).toBe('function')
  const log = assistant(app).getByRole('log')
  // Zero means that the conversation as a whole can't be scrolled sideways.
  expect(await log.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)

  await button('Copy').click()
  await expect.poll(() => app.page.evaluate(() => navigator.clipboard.readText())).toBe(code)
  await replies(app).getByRole('link', { name: 'CRAN' }).click()
  await expect.poll(() => app.opened()).toEqual(['https://example.org/cran'])
})

describe('in autopilot', () => {
  // Only calls that must not run assign this variable. The tests share an R session, so a call
  // that slipped through would fail later tests as well.
  const nothingRan = async () => expect(await app.r('exists("second")')).toBe('[1] FALSE')

  test('the warning comes first', async () => {
    await button('Autopilot OFF').click()
    await app.page.getByRole('dialog', { name: 'Enable Autopilot Mode?' }).waitFor()
    await app.page.keyboard.press('Escape')
    await enableAutopilot(app)
    await button('Autopilot ON').waitFor()
  })

  test.each(['Ollama', 'LM Studio'] as const)('%s runs code in the console, until R is lost', async (provider) => {
    // One call with output, one that prints and then fails, and one that is silent. The third
    // still has to run after the error of the second.
    const calls = ['x <- 42; print(x)', 'print("so far"); stop("no luck")', 'y <- 1']
    const model = await newChat(
      [{ text: 'One moment.', code: calls }, { text: '# It is 42.' }, { code: ['quit()', 'second <- 1'] }],
      provider,
    )
    // The entries compared below must come from this question alone.
    await app.page.getByRole('button', { name: /^Clear console/i }).click()
    expect(await ask(app, 'Compute')).toBe('One moment.\n\nIt is 42.')
    expect(model.toolResults()).toEqual(['[1] 42', '[1] "so far"\nno luck', '(no output)'])
    const entries = await app.consoleEntries()
    expect(entries.map(({ type }) => type)).toEqual(['input', 'output', 'input', 'output', 'error', 'input'])
    expect(entries.map(({ text }) => text.replace(/^>\s*/, ''))).toEqual([
      calls[0],
      '[1] 42',
      calls[1],
      '[1] "so far"',
      'no luck',
      calls[2],
    ])

    // Splitting gives one more than the number of connections logged, which does no harm, since
    // only growth is looked for.
    const socketsOpened = () => app.log.split('[WS] Client connected').length
    const before = socketsOpened()
    await ask(app, 'Leave')
    expect(await errorLine()).toEqual(['Error: R ended before it answered.'])
    // R has to be back before it can be asked whether the second call ran.
    await until('the new R', () => socketsOpened() > before)
    await nothingRan()
    // Two requests for "Compute", as its results went back to the model, and one for "Leave". The
    // loss of R must not cause a fourth.
    expect(model.requests).toHaveLength(3)
  })

  test('no stored key reaches the model', async () => {
    // The key sits in an environment variable, a data frame and a plain variable, so it could leak
    // through output, an error message or the preview of an object.
    await app.run(`Sys.setenv(CENSUS_API_KEY = "${KEY}"); keys <- data.frame(key = "${KEY}"); key <- keys$key`)
    const model = await newChat([{ code: ['Sys.getenv()["CENSUS_API_KEY"]', 'stop(key)'] }, { text: 'Hidden.' }])
    await ask(app, 'What is in [keys]?')
    expect(model.toolResults()).toEqual([expect.stringMatching(/CENSUS_API_KEY\s+"?\*{8}/), '********'])
    expect(model.systemPrompt()).toContain('| ******** |')
    expect(JSON.stringify(model.requests)).not.toContain(KEY)
  })

  test.each(['Stop', 'Autopilot ON'])('%s lets the running call end, and nothing follows it', async (ending) => {
    const first = heldCode()
    const model = await newChat([{ code: [first.code, 'second <- 1'] }, { text: 'Clean' }])
    await startAsking(app, 'Work')
    await first.untilBegun()
    // The first call is certainly running now and the second still waits, which is the moment the
    // test is about.
    await button(ending).click()
    first.release()
    await expect.poll(() => consoleText(app)).toContain('[1] 666')
    expect(await ask(app, 'Again')).toBe('Clean')
    // The question stays, but the interrupted reply and its calls are left out of the next
    // request.
    expect(model.conversation()).toEqual([user('Work'), user('Again')])
    expect(await consoleText(app)).not.toContain('second <- 1')
    await nothingRan()
    // This case has switched autopilot off, and the tests that follow need it on.
    if (ending === 'Autopilot ON') await enableAutopilot(app)
  })

  test.each([
    ['starting', () => chooseInProjectMenu(app, 'New')],
    ['opening', openBareProject],
  ])("%s a project stops the send, also a call that waits behind the user's own code", async (_, changeProject) => {
    // The reply is held back until the user's own code keeps R busy, so that the model's call has
    // to queue behind it.
    const [own, reply] = [heldCode(), heldText('', '')]
    const model = await newChat([{ text: reply.text, code: ['second <- 1', 'second <- 2'] }])
    await startAsking(app, 'Work')
    await until('the request', () => model.requests.length)
    await app.page.getByLabel('R console input').fill(`${own.code} `)
    await app.page.keyboard.press('Enter')
    await own.untilBegun()
    reply.release()
    await expect.poll(() => consoleText(app)).toContain('second <- 1')

    await changeProject()
    await button('Send').waitFor()
    // Only now could R get to the waiting call. Releasing it before the project changed would let
    // that call run by right.
    own.release()
    await untilProjectIdle(app)
    // One more command through R: a call left in the queue would have run by the time this one is
    // answered.
    await app.run('1')
    await nothingRan()
    expect(model.requests).toHaveLength(1)
    expect(await bubbles()).toEqual(['Work'])
  })
})

test('a restart keeps the model and the dismissed warning, but neither the conversation nor autopilot', async () => {
  await button('Autopilot ON').click()
  await button('Autopilot OFF').click()
  await app.page.getByLabel("Don't show this warning again").check()
  await app.page.getByRole('button', { name: 'Enable Autopilot' }).click()
  // The app is killed next, so the choice must have reached the disk by then.
  await expect.poll(() => userFile(app, 'ai-preferences.json').autopilotWarningDismissed).toBe(true)
  await app.shell.kill()
  await app.relaunch()

  await toggleAssistant(app)
  await button('large-model').waitFor()
  expect(await bubbles()).toEqual([])
  // No dialog is answered this time: with the warning dismissed, one click is enough.
  await button('Autopilot OFF').click()
  await button('Autopilot ON').waitFor()
})
