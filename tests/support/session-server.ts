/** The real session server behind `rClient`, without a shell or a window. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { RBridge } from '@shell/r-bridge'
import { vi } from 'vitest'
import { rClient } from '@/core/r/client'
import type { ServerResponse } from '@/core/r/protocol'

/** `folder` is for the test's files, and goes with the server. */
export type SessionServer = { folder: string; stop(): Promise<void> }

export async function startSessionServer(env: Record<string, string> = {}): Promise<SessionServer> {
  const bridge = new RBridge(fileURLToPath(new URL('../../r', import.meta.url)), 120_000)
  const folder = mkdtempSync(join(tmpdir(), 'tervik-test-'))
  for (const [name, value] of Object.entries({ ...env, R_USER_DATA_DIR: folder })) vi.stubEnv(name, value)
  await bridge.start()
  vi.stubGlobal('desktopBridge', { r: { getPort: () => bridge.port, getToken: () => bridge.sessionToken } })
  await rClient.connect()

  async function stop() {
    bridge.stop()
    await bridge.tidiedUp()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
  return { folder, stop }
}

/** The fields of a reply; throws its error. */
export async function ok<Fields>(request: Promise<ServerResponse<Fields>>): Promise<Fields> {
  const reply = await request
  if (!reply.success) throw new Error(reply.error)
  return reply
}

/** Runs code in the session and gives what it printed. */
export const r = async (code: string) => (await ok(rClient.execute(code))).output.trim()
