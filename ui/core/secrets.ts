/** Keeps keys out of what is shown, since the console is saved with the session, in projects and in recordings. */
import { rStr } from './r/code'
import { useApiKeysStore } from './stores/api-keys'

export type Keys = Readonly<Record<string, string>>

export const MASK = '********'

/** A shorter value would be found in ordinary output. */
const SHORTEST_SECRET = 8
const USER_NAME = 'kaggle_username'
/** The key store also holds the addresses and context sizes of local model servers. */
const SETTING = /_(url|ctx)$/

/** The key record from which the shown copy of generated code is built. */
export function maskKeys(keys: Keys): Keys {
  return Object.fromEntries(Object.entries(keys).map(([id, value]) => [id, value && id !== USER_NAME ? MASK : value]))
}

const sentSecrets = new Set<string>()
let known: { keys: Keys; spellings: readonly string[] } | undefined

/** For a secret that is sent to R without being a stored key. It stays hidden as long as the window lives. */
export function rememberSecret(value: string): void {
  sentSecrets.add(value)
  known = undefined
}

// Not encodeURIComponent, which throws on half a character.
const inAddress = (value: string) => `${new URLSearchParams({ '': value })}`.slice(1).replaceAll('+', '%20')

/** R prints a text as it is, as a literal or inside an address. The longest come first: one may hold another. */
function spellingsOf(keys: Keys): string[] {
  const stored = Object.entries(keys).filter(([id]) => id !== USER_NAME && !SETTING.test(id))
  const spellings = [...stored.map(([, value]) => value), ...sentSecrets]
    .map((value) => value.trim())
    .filter((value) => value.length >= SHORTEST_SECRET)
    .flatMap((value) => [value, rStr(value).slice(1, -1), inAddress(value)])
  return [...new Set(spellings)].sort((a, b) => b.length - a.length)
}

/** `text` with every stored key and every remembered secret masked. For what R answers, never for code. */
export function hideSecrets(text: string): string {
  const { keys } = useApiKeysStore.getState()
  if (known?.keys !== keys) known = { keys, spellings: spellingsOf(keys) }
  // Every line of output comes by, and looking is ten times cheaper than replacing nothing.
  const present = known.spellings.filter((secret) => text.includes(secret))
  return present.reduce((shown, secret) => shown.replaceAll(secret, MASK), text)
}
