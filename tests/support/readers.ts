/** Providers and their generated code without a window: requests go straight out, and plain R has the readers. */
import { fileURLToPath } from 'node:url'
import type { DesktopBridge } from '@shell/bridge/contract'
import { vi } from 'vitest'
import { rStr } from '@/core/r/code'
import { runR } from './r'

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

/** `said` holds messages and warnings. */
export type Outcome = { value?: unknown; error?: string; said: string[] }

/** Runs each piece of code by itself, all in one R, and gives its last value as JSON or its error. */
export async function runReaders<Name extends string>(
  cases: Record<Name, string>,
  env?: NodeJS.ProcessEnv,
): Promise<Record<Name, Outcome>> {
  const pieces = Object.entries<string>(cases).map(([name, code]) => `${rStr(name)} = ${rStr(code)}`)
  const script = `
    for (file in list.files(${rStr(fileURLToPath(new URL('../../r/lib', import.meta.url)))}, full.names = TRUE)) source(file)
    library <- function(package) suppressPackageStartupMessages(base::library(deparse(substitute(package)), character.only = TRUE))
    outcome <- function(code) {
      said <- list()
      hear <- function(condition) said <<- c(said, trimws(conditionMessage(condition)))
      result <- tryCatch(
        list(value = withCallingHandlers(eval(parse(text = code), new.env()), message = hear, warning = hear)),
        error = function(e) list(error = conditionMessage(e))
      )
      c(result, list(said = said))
    }
    outcomes <- lapply(list(${pieces.join(',\n')}), outcome)
    cat(jsonlite::toJSON(outcomes, auto_unbox = TRUE, digits = NA, na = "null", null = "null"))`
  return JSON.parse(await runR(script, { env }))
}
