/** Why a service refused a request, found in the body of its reply as R's readers find it (`tervik_refusal`). */
import { isJsonObject } from '@/core/json-file'

const MAX_LENGTH = 300

/** The members in which services explain themselves, the most telling first. */
const MEMBERS = [
  'detail',
  'details',
  'msg',
  'message',
  'value',
  'description',
  'error_description',
  'error_message',
  'errorMessage',
  'reason',
  'faultstring',
  'orig',
  'title',
  'error',
  '__type',
]

const ENTITIES = { '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'", '&apos;': "'", '&nbsp;': ' ', '&amp;': '&' }

/** Every text in parsed JSON, with the name of the member that holds it. The elements of a list share its name. */
function textsIn(value: unknown, name = ''): [name: string, text: string][] {
  if (typeof value === 'string') return /\p{L}/u.test(value) ? [[name, value]] : []
  if (Array.isArray(value)) return value.flatMap((each) => textsIn(each, name))
  return isJsonObject(value) ? Object.entries(value).flatMap(([key, each]) => textsIn(each, key)) : []
}

function plainText(markup: string): string {
  const text = markup
    .replace(/<!\[CDATA\[|\]\]>/g, '')
    // OGC services may give the code of a refusal alone.
    .replace(/<[^<>]*\b(?:exceptionCode|code)="([^"]*)"[^<>]*(?:\/>|>(?=\s*<\/))/g, ' $1 ')
    .replace(/<(head|style|script)\b.*?<\/\1>/gis, (part) => (/<body/.test(markup) ? ' ' : part))
    .replace(/<!--.*?-->|<\/?[a-z!?][^>]*>/gis, ' ')
  return Object.entries(ENTITIES).reduce((read, [entity, character]) => read.replaceAll(entity, character), text)
}

function toldBy(body: string): string {
  try {
    const texts = textsIn(JSON.parse(body))
    const known = MEMBERS.map((member) => texts.find(([name]) => name === member)).find(Boolean)
    return known?.[1] ?? (texts.length > 0 ? body : '')
  } catch {
    return plainText(body)
  }
}

/** One line; "" when the body says nothing. A word that the end would cut goes whole, since it may be half a key. */
export function refusalReason(body: string): string {
  const line = toldBy(body).replace(/\s+/g, ' ').trim()
  if (line.length <= MAX_LENGTH) return line
  const kept = line
    .slice(0, MAX_LENGTH)
    .replace(/[!-~]*$/, '')
    .trim()
  return kept && `${kept}…`
}
