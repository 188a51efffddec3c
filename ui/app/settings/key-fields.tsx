/** Fields that show an entry of the key store and write every keystroke back to it. */
import { type ComponentProps, useEffect } from 'react'
import { Input } from '@/core/components/fields'
import { SecretInput } from '@/core/components/SecretInput'
import { useApiKeysStore } from '@/core/stores/api-keys'
import type { KeyDefinition } from './key-definitions'
import { Setting } from './parts'

/**
 * Shown as a hint under a filled secret field while the key store works in memory only.
 */
const UNSTORED = <span className="text-warning">No secret storage is available: this lasts until Tervik closes.</span>

/**
 * Binds an input to one store entry. The value is subscribed to, so fields with the same id stay
 * in step; the handler fetches the store when it runs and needs no subscription.
 */
function useKeyEntry(id: string): Pick<ComponentProps<'input'>, 'value' | 'onChange'> {
  const value = useApiKeysStore((s) => s.getKey(id))
  return { value, onChange: ({ target }) => useApiKeysStore.getState().setKey(id, target.value) }
}

/**
 * The caller's props are spread last, so a className, value or onChange given here would replace
 * the one set before it.
 */
function KeyInput({ keyId, ...props }: ComponentProps<'input'> & { keyId: string }) {
  return <Input className="font-mono" {...useKeyEntry(keyId)} {...props} />
}

export function SecretField({ id, label, description, placeholder }: KeyDefinition & { placeholder: string }) {
  const entry = useKeyEntry(id)
  // An empty field has nothing to lose, so the warning waits until something is entered. Until
  // then this is false and Setting draws no hint.
  const isUnstored = useApiKeysStore((s) => s.isMemoryOnly) && entry.value !== ''
  return (
    <Setting label={label} description={description} hint={isUnstored && UNSTORED}>
      {(fieldId) => <SecretInput id={fieldId} placeholder={placeholder} {...entry} />}
    </Setting>
  )
}

export function ApiKeysPicker({ definitions }: { definitions: readonly KeyDefinition[] }) {
  // Runs on every mount of a picker. The settings window holds two of them, so init has to cope
  // with being called more than once.
  useEffect(() => void useApiKeysStore.getState().init(), [])
  return definitions.map((definition) => (
    <SecretField key={definition.id} {...definition} placeholder="Paste API key here" />
  ))
}

/**
 * The placeholder does double duty as the default named in the hint. It is never written to the
 * store, so a blank field stays blank there.
 */
export function UrlField({ id, placeholder }: { id: string; placeholder: string }) {
  const hint = (
    <>
      Default if blank: <span className="font-mono">{placeholder}</span>
    </>
  )
  return (
    <Setting label="Base URL" hint={hint}>
      {(fieldId) => <KeyInput id={fieldId} keyId={id} placeholder={placeholder} />}
    </Setting>
  )
}

export function ContextWindowField({ id, detected }: { id: string; detected: number | null }) {
  // A detected size of 32768 appears here with the locale's digit grouping and as plain 32768 in
  // the placeholder. With null the placeholder falls back to 128000. Neither is stored; only what
  // the user types is, as text.
  const hint =
    detected === null
      ? 'Server did not report a context size — set it manually if the token bar is off.'
      : `Auto-detected from server: ${detected.toLocaleString()}. Override only if wrong.`
  return (
    <Setting label="Context window (tokens)" hint={hint}>
      {(fieldId) => <KeyInput id={fieldId} keyId={id} type="number" min={1} placeholder={String(detected ?? 128000)} />}
    </Setting>
  )
}
