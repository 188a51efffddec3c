/*
 * Turns a typed web request into an R script. A GeoTIFF address becomes a single raster call; the
 * other formats become pipeline steps, header first and then query, which requestCode sets between
 * the request and its sending. The script and the list of secrets split the header field with the
 * same function, so they agree on what the secret is.
 */
import { rName, rStr } from '@/core/r/code'
import { MASK } from '@/core/secrets'
import { type BodyFormat, requestCode } from './request-code'

export type QueryParamRow = { id: string; key: string; value: string }

export type ManualRequest = {
  url: string
  /** One header line, or a bearer token alone. */
  authHeader: string
  queryRows: readonly QueryParamRow[]
  format: BodyFormat | 'geotiff'
  /** 0 for none. */
  recordLimit: number
  varName: string
}

/**
 * "X-Key: abc" gives the name "X-Key" and the secret "abc". A lone "abc" is sent as
 * "Authorization: Bearer abc", with the scheme kept apart so that masking leaves it readable.
 */
function parseHeader(line: string): { name: string; scheme: string; secret: string } {
  const colon = line.indexOf(':')
  if (colon < 0) return { name: 'Authorization', scheme: 'Bearer ', secret: line }
  return { name: line.slice(0, colon).trim(), scheme: '', secret: line.slice(colon + 1).trim() }
}

/** What R must not be heard to repeat: the header's value, and the token behind a word such as "Bearer". */
export function headerSecrets({ authHeader, format }: ManualRequest): string[] {
  // "Authorization: Bearer abc" yields both "Bearer abc" and "abc", since R could print either.
  const { secret } = parseHeader(authHeader)
  return format === 'geotiff' ? [] : [secret, secret.replace(/^\S+\s+/, '')]
}

export function buildManualCode(request: ManualRequest, { masked = false } = {}): string {
  const { url, authHeader, queryRows, format, recordLimit, varName } = request
  if (url === '') return '# Enter a URL to generate code'
  if (format === 'geotiff') {
    const reader = /^(https?|s3|gs):\/\//i.test(url) ? 'tervik_open_raster' : 'terra::rast'
    return `# Cloud-optimized GeoTIFF: terra reads lazily over HTTP range requests\n${rName(varName)} <- ${reader}(${rStr(url)})`
  }

  const steps: string[] = []
  if (authHeader !== '') {
    const { name, scheme, secret } = parseHeader(authHeader)
    steps.push(`req_headers(${rStr(name)} = ${rStr(scheme + (masked ? MASK : secret))})`)
  }
  // Rows without a key are dropped, so the blank row that the form starts with adds nothing.
  const query = queryRows.filter(({ key }) => key !== '').map(({ key, value }) => `${rStr(key)} = ${rStr(value)}`)
  if (recordLimit !== 0) query.push(`limit = ${recordLimit}`)
  if (query.length > 0) steps.push(`req_url_query(${query.join(', ')})`)
  return requestCode(varName, url, format, steps)
}
