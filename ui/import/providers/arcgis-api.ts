/** The ArcGIS REST directory, which holds feature and image services alike. */
import { elements, isText, member } from '@/core/records'
import { fetchJson, type Params, withParams } from './http'
import { objectsAt, textAt } from './replies'

const RETRY_MS = 1500

/** One request. ArcGIS sends its errors with the status 200. */
export async function askOnce(url: string, params: Params = {}): Promise<unknown> {
  const reply = await fetchJson(withParams(url, { ...params, f: 'json' }), 'ArcGIS server')
  const error = member(reply, 'error')
  if (error) throw new Error(textAt(error, 'message') || `ArcGIS error, code ${textAt(error, 'code') || '?'}`)
  return reply
}

export async function ask(url: string, params?: Params): Promise<unknown> {
  try {
    return await askOnce(url, params)
  } catch {
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    return askOnce(url, params)
  }
}

/** The services of those types in the directory and in its folders. A folder that can't be read is left out. */
export async function listServices(baseUrl: string, types: string[]): Promise<{ name: string; type: string }[]> {
  const directory = await ask(baseUrl)
  const listings = [directory]
  for (const folder of elements(member(directory, 'folders')).filter(isText)) {
    listings.push(await ask(`${baseUrl}/${folder}`).catch(() => null))
  }
  return listings
    .flatMap((listing) => objectsAt(listing, 'services'))
    .map((service) => ({ name: textAt(service, 'name'), type: textAt(service, 'type') }))
    .filter(({ type }) => types.includes(type))
}
