import type { ChooserRequests } from '../protocol'

export function ask<Name extends keyof ChooserRequests>(name: Name, ...args: Parameters<ChooserRequests[Name]>) {
  // The shell answers with an object of this very type.
  return chooserTransport.request(name, ...args) as ReturnType<ChooserRequests[Name]>
}
