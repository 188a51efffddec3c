/** Providers and their generated code without a window: requests go straight out, and plain R has the readers. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import type { DesktopBridge } from '@shell/bridge/contract'
import { afterAll, vi } from 'vitest'
import { rStr } from '@/core/r/code'
import { currentPackages } from './r'
import { scratchFolder } from './scratch'

/** Stands in for the shell's proxy. */
export function fetchDirectly(): void {
  const stream: DesktopBridge['ai']['stream'] = ({ url, ...request }, { onMeta, onChunk, onDone, onError }) => {
    const send = async () => {
      const response = await fetch(url, request)
      onMeta({ ok: response.ok, status: response.status, statusText: response.statusText })
      onChunk(new Uint8Array(await response.arrayBuffer()))
    }
    send().then(onDone, (error) => onError(String(error)))
    return () => {}
  }
  vi.stubGlobal('desktopBridge', { ai: { stream } })
}

/** As the rows of `test.each`: a name, and what gives the `env` of `runReaders`. */
export const LIBRARIES = [
  ["the machine's", () => undefined],
  ["CRAN's current", currentPackages],
] as const

/** `said` holds messages and warnings. */
export type Outcome = { value?: unknown; error?: string; said: string[] }

/** Answers each line, a JSON object of pieces of code, with a line of their outcomes. */
const READER_LOOP = `
  for (file in list.files(${rStr(fileURLToPath(new URL('../../r/lib', import.meta.url)))}, full.names = TRUE)) source(file)
  library <- function(package) suppressPackageStartupMessages(base::library(deparse(substitute(package)), character.only = TRUE))
  Sys.sleep <- function(time) NULL
  outcome <- function(code) {
    said <- list()
    hear <- function(condition) said <<- c(said, trimws(conditionMessage(condition)))
    result <- tryCatch(
      list(value = withCallingHandlers(eval(parse(text = code), new.env()), message = hear, warning = hear)),
      error = function(e) list(error = conditionMessage(e))
    )
    c(result, list(said = said))
  }
  input <- file("stdin", "r")
  while (length(line <- readLines(input, 1L, encoding = "UTF-8")) > 0L) {
    outcomes <- lapply(jsonlite::parse_json(line), outcome)
    writeLines(jsonlite::toJSON(outcomes, auto_unbox = TRUE, digits = NA, na = "null", null = "null"))
  }`

function startReaders(env?: NodeJS.ProcessEnv) {
  const script = join(scratchFolder({ 'loop.R': READER_LOOP }), 'loop.R')
  const r = spawn('Rscript', [script], { env: { ...process.env, LC_ALL: 'C.UTF-8', ...env } })
  const errors = text(r.stderr)
  const lines = createInterface(r.stdout)[Symbol.asyncIterator]()
  return {
    async ask(line: string): Promise<string> {
      r.stdin.write(`${line}\n`)
      const { done, value } = await lines.next()
      if (done) throw new Error(`R failed:\n${await errors}`)
      return value
    },
    stop: () => r.stdin.end(),
  }
}

/** Loading terra takes longer than all that the readers do, so a test file has one R for each `env`. */
const running = new Map<NodeJS.ProcessEnv | undefined, ReturnType<typeof startReaders>>()

afterAll(() => {
  for (const { stop } of running.values()) stop()
})

/** Runs each piece of code by itself, without the pauses between tries, and gives its last value as JSON or its error. */
export async function runReaders<Name extends string>(
  cases: Record<Name, string>,
  env?: NodeJS.ProcessEnv,
): Promise<Record<Name, Outcome>> {
  const readers = running.get(env) ?? startReaders(env)
  running.set(env, readers)
  return JSON.parse(await readers.ask(JSON.stringify(cases)))
}
