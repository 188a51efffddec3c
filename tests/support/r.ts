/** Plain R as the judge of generated code. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { currentPackagesEnv } from '../../scripts/setup/r-packages.mjs'

let current: Record<string, string> | undefined

/** As `env` of `runR` or `launchApp`: CRAN's current sf, terra, ggplot2 and tmap in front of the machine's own. */
export const currentPackages = () => (current ??= currentPackagesEnv())

/**
 * Runs a script in a fresh Rscript and gives what it printed; throws R's error. The test's own servers answer meanwhile.
 * Without `cwd` it works in a folder that goes with it. `maxFileKB` makes the disk look full to files that grow larger.
 */
export async function runR(
  code: string,
  options: { env?: NodeJS.ProcessEnv; cwd?: string; maxFileKB?: number } = {},
): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'tervik-test-'))
  try {
    writeFileSync(join(folder, 'script.R'), code)
    const env = { ...process.env, LC_ALL: 'C.UTF-8', ...options.env }
    const limit = options.maxFileKB ? `trap '' XFSZ; ulimit -f ${options.maxFileKB * 2}; ` : ''
    const command = `${limit}exec Rscript "$0"`
    const r = spawn('sh', ['-c', command, join(folder, 'script.R')], { cwd: options.cwd ?? folder, env })
    const [output, errors, [status]] = await Promise.all([text(r.stdout), text(r.stderr), once(r, 'close')])
    if (status !== 0) throw new Error(`R failed:\n${errors}`)
    return output
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
