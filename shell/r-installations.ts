/*
 * Looks for R in the usual places and in a configured path, and gives the path and version of what
 * it finds. Candidates are taken one after another: each is resolved to its real file, passed over
 * if that file was met before, and then started with --version. A candidate that doesn't exist
 * drops out without an error.
 */
import { execFile } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { posix, win32 } from 'node:path'
import type { RInstallation } from './bridge/contract'
import { defaultRscript } from './r-bridge'

const LOOKUP_TIMEOUT_MS = 3000
const VERSION_TIMEOUT_MS = 5000
const UNKNOWN_VERSION = 'Unknown version'

const UNIX_PLACES = [
  '/usr/bin/Rscript',
  '/usr/local/bin/Rscript',
  '/opt/homebrew/bin/Rscript',
  '/Library/Frameworks/R.framework/Versions/Current/Resources/bin/Rscript',
]

const isBareName = (candidate: string) => !/[\\/]/.test(candidate)
const firstLine = (text: string) => text.trim().split('\n')[0]?.trim() ?? ''

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

export function rCandidates(system: NodeJS.Platform, list: (folder: string) => string[]): string[] {
  if (system === 'win32') {
    const root = 'C:\\Program Files\\R'
    const programsOf = (entry: string) => ['bin', 'bin\\x64'].map((bin) => win32.join(root, entry, bin, 'Rscript.exe'))
    // An entry R-4.3.1 gives C:\Program Files\R\R-4.3.1\bin\Rscript.exe and the same under
    // bin\x64.
    return [...list(root).flatMap(programsOf), defaultRscript(system)]
  }
  const managed = list('/opt/R').map((entry) => posix.join('/opt/R', entry, 'bin', 'Rscript'))
  return [...UNIX_PLACES, ...managed, defaultRscript(system)]
}

function run(program: string, argument: string, timeout: number) {
  return new Promise<{ succeeded: boolean; output: string; errors: string }>((resolve) => {
    // A failed start, a non-zero exit and a timeout all resolve with succeeded false. SIGKILL,
    // because a program can ignore the default signal and outlive its time.
    execFile(program, [argument], { timeout, killSignal: 'SIGKILL', windowsHide: true }, (error, output, errors) =>
      resolve({ succeeded: !error, output, errors }),
    )
  }).catch(() => ({ succeeded: false, output: '', errors: '' }))
}

export async function resolveRealPath(candidate: string): Promise<string | null> {
  if (!isBareName(candidate)) return realpath(candidate).catch(() => null)
  // where.exe may print several matches, one on each line; only the first is used.
  const lookup = await run(process.platform === 'win32' ? 'where.exe' : 'which', candidate, LOOKUP_TIMEOUT_MS)
  return lookup.succeeded ? realpath(firstLine(lookup.output)).catch(() => null) : null
}

export async function getRVersion(path: string): Promise<string> {
  const { succeeded, output, errors } = await run(path, '--version', VERSION_TIMEOUT_MS)
  // Before 4.2, Rscript tells its version on the error output, and succeeds.
  const text = succeeded && output.trim() ? output : errors
  // "R version 4.3.1 (2023-06-16) -- ..." is cut after the bracket. A text of another form gives
  // its first line, and an empty one UNKNOWN_VERSION.
  return /R\s+version\s+[\d.]+\s+\([^)]*\)/.exec(text)?.[0] ?? (firstLine(text) || UNKNOWN_VERSION)
}

export async function detectRInstallations(
  configuredPath: string | null,
  candidates = rCandidates(process.platform, entriesOf),
): Promise<RInstallation[]> {
  const seen = new Set<string>()
  const installations: RInstallation[] = []
  // The configured path comes last, so a file that is also in a known place keeps that place's
  // spelling.
  for (const candidate of configuredPath ? [...candidates, configuredPath] : candidates) {
    const realPath = await resolveRealPath(candidate)
    if (!realPath || seen.has(realPath)) continue
    seen.add(realPath)
    const path = isBareName(candidate) ? realPath : candidate
    const version = await getRVersion(path)
    if (version !== UNKNOWN_VERSION) installations.push({ path, version })
  }
  return installations
}
