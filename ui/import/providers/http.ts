/** How providers ask their services: always through the shell. */
import { proxyFetch } from '@/core/proxy-fetch'
import { hideSecrets } from '@/core/secrets'
import { refusalReason } from './refusal'

type Request = Parameters<typeof proxyFetch>[1]

/** `what` happened, and the reason that the body of the reply gives. */
function withReason(what: string, body: string): string {
  const reason = hideSecrets(refusalReason(body))
  return reason ? `${what}: ${reason}` : what
}

/** A reply whose status is no success. */
export class HttpError extends Error {
  readonly status: number
  readonly body: string

  constructor(service: string, status: number, body: string) {
    super(withReason(`HTTP ${status} from ${service}`, body))
    this.status = status
    this.body = body
  }
}

/** The whole body. `service` names the sender in the error: "HTTP 404 from WFS server". */
export async function fetchText(url: string, service: string, request?: Request): Promise<string> {
  const response = await proxyFetch(url, request)
  const body = await response.text()
  if (!response.ok) throw new HttpError(service, response.status, body)
  return body
}

/** Some services refuse with a success status, and in XML. */
export async function fetchJson(url: string, service: string, request?: Request): Promise<unknown> {
  const body = await fetchText(url, service, request)
  try {
    return JSON.parse(body)
  } catch {
    throw new Error(withReason(`No JSON from ${service}`, body))
  }
}

export type Params = Record<string, string | number | undefined>

/** Form-encoded, in the order given. Absent and empty parameters are left out. */
export function formEncode(params: Params): string {
  const given = Object.entries(params).filter(([, value]) => value !== undefined && value !== '')
  return new URLSearchParams(given.map(([key, value]) => [key, String(value)])).toString()
}

/** `base` may have a query of its own. */
export function withParams(base: string, params: Params): string {
  const query = formEncode(params)
  return query ? `${base}${base.includes('?') ? '&' : '?'}${query}` : base
}

/** What OGC requests say themselves. */
const REQUEST_PARAMETERS = [
  'service|request|version|format|bbox|[cs]rs|time',
  'layers|styles|width|height|transparent',
  'typenames?|srsname|maxfeatures|count|outputformat',
  'coverage(id)?|subset|scalesize',
].join('|')

/**
 * The address of an OGC service, also where a whole request was pasted: the service would obey that one, not ours.
 * `replaced` names what only some of our requests say. Elsewhere the address's own holds.
 */
export const ogcAddress = (url: string, replaced: readonly string[] = []): string =>
  url
    .replace(new RegExp(`(?<=[?&])(${[REQUEST_PARAMETERS, ...replaced].join('|')})=[^&]*&?`, 'gi'), '')
    .replace(/[?&]$/, '')

export const hostOf = (baseUrl: string): string => baseUrl.replace(/^https?:\/\//i, '').replace(/\/.*/s, '')

/** Reads each address once for the life of the window. A failure is not kept. */
export function remembered<Value>(read: (url: string) => Promise<Value>): (url: string) => Promise<Value> {
  const known = new Map<string, Value>()
  return async (url) => {
    const value = known.get(url) ?? (await read(url))
    known.set(url, value)
    return value
  }
}
