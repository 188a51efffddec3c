/** Runs in every frame of every window, before the page's own code. */
import { createBridge } from '../../../bridge/page-side'
import { BINDING, type PageSettings } from '../wire'
import { keepMinimumSize, keepTitle, refuseBrowserBehaviour, refuseNavigation, reserveKeys } from './guards'
import { createPost, createTransport } from './transport'

declare const PAGE_SETTINGS: PageSettings

function linkToShell(settings: PageSettings, binding: (piece: string) => void): void {
  const post = createPost(binding)
  const transport = createTransport(post)
  if (settings.api === 'desktopBridge') globalThis.desktopBridge = createBridge(transport)
  else globalThis.chooserTransport = transport

  reserveKeys(settings.reservedKeys, (key) => post({ type: 'key', key }))
  const isReloading = refuseNavigation((address) => post({ type: 'address', address }))
  // The shell answers the browser's question with "stay" and takes it as the request to close.
  if (settings.confirmClose) addEventListener('beforeunload', (event) => isReloading() || event.preventDefault())
}

const binding = Reflect.get(globalThis, BINDING)
Reflect.deleteProperty(globalThis, BINDING)

if (window === window.top) {
  if (binding && PAGE_SETTINGS.origins.includes(location.origin)) linkToShell(PAGE_SETTINGS, binding)
  if (PAGE_SETTINGS.title) keepTitle(PAGE_SETTINGS.title)
  keepMinimumSize(PAGE_SETTINGS.minimumSize)
}
refuseBrowserBehaviour()
