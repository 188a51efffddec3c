import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { extname, join } from 'node:path'

export const START_PATH = '/start'
const START_PAGE = '<!doctype html><html style="background:#0f1117"><title>Tervik</title></html>'

const MEDIA_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

// No other page may show ours in a frame, or take our files as its scripts.
const HEADERS = {
  'Content-Security-Policy': "frame-ancestors 'none'",
  'Cross-Origin-Resource-Policy': 'same-origin',
  'X-Content-Type-Options': 'nosniff',
}

/** The built file that a path names, or null. The build's names need no escapes, so nothing is decoded. */
function fileOf(builtFolder: string, path: string): string | null {
  if (!/^(\/[\w-][\w.-]*)+$/.test(path)) return null
  return path.startsWith('/chooser/') ? join(builtFolder, path) : join(builtFolder, 'ui', path)
}

async function answer(builtFolder: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const reply = (status: number, type = 'text/plain', body: string | Buffer = '') =>
    void response.writeHead(status, { ...HEADERS, 'Content-Type': type }).end(body)

  // A foreign name that resolves to this machine would make its pages our equals.
  if (request.headers.host !== `127.0.0.1:${request.socket.localPort}`) return reply(403)
  const [path = ''] = (request.url ?? '').split('?')
  if (path === START_PATH) return reply(200, MEDIA_TYPES['.html'], START_PAGE)
  const file = fileOf(builtFolder, path)
  const content = file && (await readFile(file).catch(() => null))
  if (content) reply(200, MEDIA_TYPES[extname(path)] ?? 'application/octet-stream', content)
  else reply(path === '/favicon.ico' ? 204 : 404)
}

/** Serves the built pages, and nothing else, on the loopback address. Gives their origin. */
export async function serveBuiltPages(builtFolder: string): Promise<string> {
  const server = createServer((request, response) => void answer(builtFolder, request, response))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  if (address === null || typeof address === 'string') throw new Error('The page server has no port')
  return `http://127.0.0.1:${address.port}`
}
