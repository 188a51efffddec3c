/*
 * Checks the borders of the main window: what crosses the bridge to the shell, which keys and
 * addresses the shell takes, and what foreign pages can reach. Foreign pages come from small local
 * servers and are shown either in a frame inside the main window or in a separate browser.
 * Navigation tests compare two lists, the addresses handed to the user's browser and the windows
 * still open. All tests share one app, so a frame is removed when its test ends.
 */
import { existsSync, statSync } from 'node:fs'
import { get, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../scripts/browser.mjs'
import { BINDING, toPieces } from '../shell/platform/chromium/wire'
import { type App, launchApp } from './support/app'
import { until } from './support/until'
import { serve } from './support/web-server'

let app: App
beforeAll(async () => {
  app = await launchApp()
})
afterAll(() => app?.close())

/** Puts a foreign page into the main window, as a widget's is. */
async function addFrame(html: string, host = '127.0.0.1') {
  const served = await serve((_, response) => response.setHeader('Content-Type', 'text/html').end(html))
  // Both names lead to the same server, but to the browser they are different hosts, and so
  // different origins.
  const src = served.replace('127.0.0.1', host)
  const element = await app.page.evaluateHandle(async (src) => {
    const frame = Object.assign(document.createElement('iframe'), {
      src,
      style: 'position: fixed; inset: 0; z-index: 99',
    })
    // Loading goes on in the background, so a listener added right after the frame is attached
    // still hears the event.
    await new Promise((loaded) => document.body.appendChild(frame).addEventListener('load', loaded))
    return frame
  }, src)
  // The frame covers the whole page and would also be counted by a later test that lists the
  // frames.
  onTestFinished(() => element.evaluate((frame) => frame.remove()))
  return (await element.contentFrame()) ?? expect.unreachable('no frame')
}

describe('the bridge', () => {
  test("a failure carries the handler's message", async () => {
    // The error is caught inside the page, so this is the message as the page's own code gets it,
    // without anything that Playwright adds.
    const message = await app.page.evaluate(() => desktopBridge.file.read('/no/such.R').catch((error) => error.message))
    expect(message).toBe("ENOENT: no such file or directory, open '/no/such.R'")
  })

  test('a value of several pieces crosses in both directions', async () => {
    const isSame = await app.page.evaluate(async () => {
      // Ten digits 900,000 times make 9,000,000 bytes, and the emoji adds four in UTF-8, hence the
      // size of 9,000,004. The comparison happens in the page, so that the text needn't travel to
      // the test as well.
      const text = `${'0123456789'.repeat(900_000)}🌍`
      await desktopBridge.file.write('large.txt', text)
      return (await desktopBridge.file.read('large.txt')) === text
    })
    expect([isSame, statSync(join(app.dir, 'large.txt')).size]).toEqual([true, 9_000_004])
  })

  test('a call planted in a frame is refused', async () => {
    const frame = await addFrame('<p>widget')
    // A new script world has the binding again, as if the script that removes it had failed.
    const planted = toPieces({ type: 'request', id: 1, channel: 'file:write', args: ['planted.txt', ''] })
    const session = await app.page.context().newCDPSession(app.page)
    const { frameTree } = await session.send('Page.getFrameTree')
    const frameIds = [frameTree, ...(frameTree.childFrames ?? [])].map((tree) => tree.frame.id)
    // The main frame and the added one. The call is tried from a new script world in each.
    expect(frameIds).toHaveLength(2)
    for (const frameId of frameIds) {
      const world = await session.send('Page.createIsolatedWorld', { frameId })
      // The comma expression gives `called` only if the binding exists and the call doesn't throw.
      // Without that proof, the missing file could simply mean that nothing was sent.
      const { result } = await session.send('Runtime.evaluate', {
        contextId: world.executionContextId,
        expression: `${BINDING}(${JSON.stringify(planted[0])}), 'called'`,
      })
      expect(result.value).toBe('called')
    }
    expect(await frame.evaluate(`[typeof desktopBridge, typeof ${BINDING}]`)).toEqual(['undefined', 'undefined'])
    // A proper write and read follow the planted calls. Once they are answered, the shell has had
    // its chance to act on the earlier calls, and only then does the missing file say something.
    await app.page.evaluate(() =>
      desktopBridge.file.write('honest.txt', '').then(() => desktopBridge.file.read('honest.txt')),
    )
    expect(existsSync(join(app.dir, 'planted.txt'))).toBe(false)
  })

  test('a stream arrives piece by piece as bytes, and ends with its page', async () => {
    let reply: ServerResponse | undefined
    // The response is kept and left open, so the test itself decides when each piece is sent.
    const url = await serve((_, response) => {
      reply = response
    })
    const heard = await app.page.evaluateHandle((url) => {
      const heard: unknown[] = []
      const note = (what?: unknown) => void heard.push(what)
      // `heard` stays in the page and grows with the events. The bytes are spread into plain
      // arrays, which `jsonValue` can copy out for the comparison.
      desktopBridge.ai.stream(
        { url },
        { onMeta: note, onChunk: (bytes) => note([...bytes]), onDone: note, onError: note },
      )
      return heard
    }, url)
    const response = await until('the request', () => reply)
    // The first two pieces are halves of one four-byte UTF-8 character, and 255 never occurs in
    // UTF-8. Decoding to text anywhere on the way would change them.
    const pieces = [
      [0xf0, 0x9f],
      [0x8c, 0x8d],
      [0, 255],
    ]
    // The next piece is sent only after the previous one was heard, so two can't merge into one.
    // After the first, the list holds the status and `[0xf0, 0x9f]`.
    for (const [index, piece] of pieces.entries()) {
      response.write(Buffer.from(piece))
      await expect
        .poll(() => heard.jsonValue())
        .toEqual([{ ok: true, status: 200, statusText: 'OK' }, ...pieces.slice(0, index + 1)])
    }
    await app.reload()
    // The server never ends the response, so it closes only because the other side lets go of it
    // when the page is reloaded.
    await expect.poll(() => response.closed).toBe(true)
  })
})

describe('the main window', () => {
  test('zoom keys go to the shell, and other shortcuts to the page but not to the browser', async () => {
    const heard = await app.page.evaluateHandle(() => {
      const heard: string[] = []
      desktopBridge.app.onUiZoom((direction) => heard.push(direction))
      // Keys with longer names, such as `Control` itself, are skipped. `defaultPrevented` tells
      // whether an earlier listener already claimed the key: Ctrl+T is claimed, Alt+- is not. The
      // zoom keys don't show up here at all, only as `in` and `out`.
      addEventListener(
        'keydown',
        (event) => event.key.length === 1 && heard.push(`${event.key} ${event.defaultPrevented}`),
      )
      return heard
    })
    for (const key of ['Control+t', 'Alt+-', 'Control+=', 'Control+-']) await app.page.keyboard.press(key)
    await expect.poll(() => heard.jsonValue()).toEqual(['t true', '- false', 'in', 'out'])
  })

  test('may use the clipboard without asking', async () => {
    await app.page.evaluate(() => navigator.clipboard.writeText('copied'))
    expect(await app.page.evaluate(() => navigator.clipboard.readText())).toBe('copied')
  })

  test('stays where it is, and hands web addresses to the browser', async () => {
    const home = app.page.url()
    const before = app.opened().length
    await app.page.evaluate(() => {
      const click = (link: object) =>
        document.body.appendChild(Object.assign(document.createElement('a'), link)).click()
      click({ href: 'mailto:a@example.org', target: '_blank' })
      click({ href: 'https://example.org/link', target: '_blank' })
      open('file:///etc/passwd')
      open('https://example.org/open')
      location.href = 'https://example.org/script'
    })
    // The page can't go there, so `goto` fails, but the address still has to reach the browser.
    await expect(app.page.goto('https://example.org/dropped')).rejects.toThrow('ERR_ABORTED')
    // The order of arrival isn't fixed, so both lists are in alphabetical order. The `mailto:` and
    // `file:` addresses are absent because only web addresses are handed on.
    const expected = ['dropped', 'link', 'open', 'script'].map((path) => `https://example.org/${path}`)
    await expect.poll(() => app.opened().slice(before).sort()).toEqual(expected)
    expect(app.windows().map((page) => page.url())).toEqual([home])
  })

  test.each(['127.0.0.1', 'localhost'])('a frame from %s can neither replace it nor close it', async (host) => {
    const home = app.page.url()
    const link = (name: string, target: string) =>
      `<a href="https://example.org/${name}" target="${target}">${name}</a>`
    // The frame objects to being left. Its own link `next` has to work all the same, without a
    // question that blocks it.
    const askBeforeLeaving = '<script>onbeforeunload = (event) => event.preventDefault()</script>'
    const frame = await addFrame(
      `${link('new', '_blank')} ${link('top', '_top')} <a href="/?next">next</a> ${askBeforeLeaving}`,
      host,
    )
    const before = app.opened().length
    // A locator would wait for ever for the navigation that the shell refuses.
    const click = (text: string) =>
      frame.evaluate((text) => [...document.links].find((link) => link.textContent === text)?.click(), text)
    for (const [index, name] of ['new', 'top'].entries()) {
      await click(name)
      // Each click may add just one address: the first lands at `before`, the second at `before +
      // 1`. An extra one would shift the next and fail.
      await expect.poll(() => app.opened()[before + index]).toBe(`https://example.org/${name}`)
    }
    await click('next')
    await expect.poll(() => frame.url()).toContain('?next')
    await expect.poll(() => app.windows().map((page) => page.url())).toEqual([home])
  })
})

describe('a page in an ordinary browser', () => {
  // `path` is given separately because the URL parser would resolve `/../` before anything is
  // sent. `resume` discards the body, so that the connection is released.
  const statusOf = (path: string, headers = {}) =>
    new Promise((resolve) =>
      get(app.page.url(), { path, headers }, (response) => resolve(response.resume().statusCode)),
    )

  test('finds nothing but the built pages on the page server', async () => {
    expect(await statusOf('/index.html')).toBe(200)
    // The same file is refused if the request names another host.
    expect(await statusOf('/index.html', { Host: 'example.org' })).toBe(403)
    // Tries to leave the folder of built pages directly, percent-encoded, by way of a subfolder,
    // and with a double slash.
    for (const path of ['/../shell/main.js', '/%2e%2e/package.json', '/chooser/../package.json', '//etc/passwd']) {
      expect(await statusOf(path), path).toBe(404)
    }
  })

  test('reads none of them, and does not reach R', async () => {
    const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
    onTestFinished(() => browser.close())
    const page = await browser.newPage()
    await page.goto(await serve((_, response) => response.end('elsewhere')))
    const outcomes = await page.evaluate(
      async ({ ours, r }) => {
        const body = JSON.stringify({ code: 'intruder <- TRUE' })
        // Gives false both when the browser withholds the reply and when the status reports a
        // failure.
        const read = (request: Promise<Response>) => request.then((reply) => reply.ok).catch(() => false)
        const socket = new WebSocket(`${r.replace('http', 'ws')}/console`)
        socket.onopen = () => socket.send('ping')
        // Whichever event comes first decides: a message means that R's server answered, a close
        // that it turned the page away.
        const answered = new Promise((resolve) => {
          socket.onmessage = () => resolve(true)
          socket.onclose = () => resolve(false)
        })
        return Promise.all([read(fetch(ours)), read(fetch(`${r}/r/execute`, { method: 'POST', body })), answered])
      },
      { ours: app.page.url(), r: (await app.rServer()).address },
    )
    expect(outcomes).toEqual([false, false, false])
    // A page can send a request without being allowed to read the reply, so the outcomes above
    // don't show whether the code ran. Only R can tell.
    expect(await app.r('exists("intruder")')).toBe('[1] FALSE')
  })
})
