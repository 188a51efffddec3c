/*
 * Checks that users learn why a server refused a request, in the same words in the window and in
 * R. A local server plays the refusing service; `fetchText` and `fetchJson` read its replies in
 * the window, and the generated readers do so in R. The shared table of bodies and reasons holds
 * both sides to one result.
 */
import { beforeAll, expect, test } from 'vitest'
import { rStr } from '@/core/r/code'
import { rememberSecret } from '@/core/secrets'
import { currentPackages } from '../../../tests/support/r'
import { fetchDirectly, runReaders } from '../../../tests/support/readers'
import { serve } from '../../../tests/support/web-server'
import { fetchJson, fetchText } from './http'

const KEY = 'key-0123456789abcdef'
/**
 * The text of the exception wins over its code, "Invalid", and the "&" inside CDATA stays as it
 * is.
 */
const OGC = `<?xml version="1.0"?><ows:ExceptionReport xmlns:ows="o"><ows:Exception exceptionCode="Invalid">
  <ows:ExceptionText><![CDATA[No type "é" & no other]]></ows:ExceptionText></ows:Exception></ows:ExceptionReport>`
/**
 * Only the body's visible text counts: title, style and script must go, even with a bare "<" in
 * the script.
 */
const PAGE = `<!DOCTYPE html><html><head><title>400</title><style>b { color: red }</style></head>
  <body><h1>Bad&nbsp;limit</h1><script>if (1 < 2) go()</script><p>At most 5 &lt; 7</p></body></html>`
/**
 * 57 × 5 + 3 = 288 characters stand before the key, which has 20. The cut at 300 falls inside it,
 * so the whole word has to go.
 */
const LONG = `${'word '.repeat(57)}of ${KEY}`

const CASES: [body: string, reason: string][] = [
  ['{"error":{"code":400,"message":"","details":["where is wrong",""]}}', 'where is wrong'],
  ['{"type":"about:blank","title":"Bad Request","detail":"limit\\nabove 100"}', 'limit above 100'],
  ['{"detail":[{"loc":["query","limit"],"msg":"at most 100"}]}', 'at most 100'],
  ['{"odata.error":{"code":"x","message":{"lang":"en-US","value":"No such column"}}}', 'No such column'],
  ['{"error":{"info":{"orig":["syntax error"]},"__type":"Validation Error"}}', 'syntax error'],
  ['{"limit":"above 100"}', '{"limit":"above 100"}'],
  [OGC, 'No type "é" & no other'],
  ['<a><Exception exceptionCode="Missing"></Exception><Exception code="Bad" at="b"/><b>c</b></a>', 'Missing Bad c'],
  [PAGE, 'Bad limit At most 5 < 7'],
  [LONG, `${'word '.repeat(57)}of…`],
  ['{}', ''],
  ['', ''],
]

beforeAll(fetchDirectly)

test('a refusal shows the reason of the server, in the window and in R', { timeout: 60_000 }, async () => {
  const url = await serve((request, response) => {
    response.writeHead(400).end(CASES[Number(request.url?.slice(1))]?.[0])
  })
  const inWindow = CASES.map((_, i) => fetchText(`${url}/${i}`, 'it').catch(({ message }) => message))
  // Without a reason, the message ends after the service's name, with no colon.
  expect(await Promise.all(inWindow)).toEqual(CASES.map(([, reason]) => `HTTP 400 from it${reason && `: ${reason}`}`))
  // The keys are whole numbers, which JavaScript objects list in ascending order, so the results
  // line up with `CASES`.
  const codes = CASES.map((_, i) => [i, `tervik_read_sdmx(${rStr(`${url}/${i}`)})`])
  const inR = Object.values(await runReaders(Object.fromEntries(codes))).map(({ error = '' }) => error)
  // Newer versions of httr2 break long lines.
  expect(inR.map((error) => error.replace(/^HTTP 400 Bad Request\.(\n. )?/, '').replace(/\n */g, ' '))).toEqual(
    CASES.map(([, reason]) => reason),
  )
})

test('a missing address is asked for once, also after library(terra)', { timeout: 60_000 }, async () => {
  let asked = 0
  const url = await serve((_, response) => {
    asked++
    response.writeHead(404).end('Gone')
  })
  const code = `library(terra); tervik_read_ogcapi("${url}/items")`
  const { read } = await runReaders({ read: code }, currentPackages())
  expect(read.error).toMatch(/^OGC API request failed \(page size 5000\): HTTP 404 Not Found/)
  // A 404 must lead neither to a repetition nor to a try with a smaller page.
  expect(asked).toBe(1)
})

test('a key that the server repeats stays hidden', async () => {
  rememberSecret(KEY)
  const url = await serve((_, response) => response.writeHead(401).end(`{"message":"Unknown key ${KEY}"}`))
  await expect(fetchText(url, 'it')).rejects.toThrow('HTTP 401 from it: Unknown key ********')
})

test('a refusal with a success status is one too', { timeout: 60_000 }, async () => {
  const url = await serve(({ url = '' }, response) => {
    // With a page size of 1 the first page is full, so the OData reader asks for a second. That
    // one is the refusal, and must not pass for the end of the data.
    response.end(url.includes('skip=0') ? '{"value":[{"id":1}]}' : url.includes('skip') ? '{"error":"Too busy"}' : OGC)
  })
  await expect(fetchJson(url, 'it')).rejects.toThrow('No JSON from it: No type "é" & no other')
  const { sdmx, odata } = await runReaders({
    sdmx: `tervik_read_sdmx("${url}")`,
    odata: `tervik_read_odata("${url}", page_size = 1)`,
  })
  expect(sdmx.error).toBe('The server sent no table: No type "é" & no other')
  expect(odata.error).toBe('The server sent no table: Too busy')
})
