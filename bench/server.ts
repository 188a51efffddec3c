import { mkdtemp, rm } from 'node:fs/promises'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { RBridge } from '@shell/r-bridge'

export type BareServer = {
  /** An empty folder that is deleted with the server. */
  folder: string
  /** The bytes of a reply; with a body the request is a POST. Rejects on an error status. */
  send: (path: string, body?: object) => Promise<Buffer>
  /** Runs R code and gives what it printed. Rejects on an R error. */
  run: (code: string) => Promise<string>
  /** The median time in milliseconds that R code takes inside the session, without the road there. */
  timeInR: (code: string, runs?: number) => Promise<number>
  stop: () => Promise<void>
}

/** The R session server without shell or window. */
export async function startServer(): Promise<BareServer> {
  const folder = await mkdtemp(join(tmpdir(), 'tervik-bench-'))
  // The server's list of recent databases must not become the developer's.
  process.env.R_USER_DATA_DIR = folder
  const bridge = new RBridge(fileURLToPath(new URL('../r', import.meta.url)))
  await bridge.start()

  const send: BareServer['send'] = (path, body) =>
    new Promise((resolve, reject) => {
      const headers = { 'X-Session-Token': bridge.sessionToken ?? '' }
      const options = { host: '127.0.0.1', port: bridge.port, path, method: body ? 'POST' : 'GET', headers }
      request(options, (reply) => {
        const pieces: Buffer[] = []
        reply.on('data', (piece: Buffer) => pieces.push(piece))
        reply.on('error', reject).on('end', () => {
          const bytes = Buffer.concat(pieces)
          if (reply.statusCode === 200) resolve(bytes)
          else reject(new Error(`${path} answered ${reply.statusCode}: ${bytes}`))
        })
      })
        .on('error', reject)
        .end(body && JSON.stringify(body))
    })

  const run: BareServer['run'] = async (code) => {
    const reply: { output?: string; error?: string } = JSON.parse(String(await send('/r/execute', { code })))
    if (reply.output === undefined) throw new Error(reply.error)
    return reply.output
  }

  const timeInR: BareServer['timeInR'] = async (code, runs = 5) => {
    const once = `{ .start <- Sys.time(); local({\n${code}\n}); as.numeric(Sys.time()) - as.numeric(.start) }`
    return Number(await run(`cat(1000 * median(replicate(${runs}, ${once})))`))
  }

  const stop = async () => {
    bridge.stop()
    await bridge.tidiedUp()
    await rm(folder, { recursive: true, force: true })
  }

  return { folder, send, run, timeInR, stop }
}
