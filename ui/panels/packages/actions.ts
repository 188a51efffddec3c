import { rClient } from '@/core/r/client'
import { rName, rStr } from '@/core/r/code'
import type { PackageInfo } from '@/core/r/protocol'
import { consoleError, echoCode, settled } from '@/core/r/run'
import { usePackagesStore } from '@/core/stores/packages'
import { runRouted } from '../routed'
import { installCode, removeCode } from './code'

export type InstalledPackage = { name: string; libPath: string }

const store = () => usePackagesStore.getState()

/** Attaches or detaches a package. The box changes at once, and back after a failure. */
export async function handleToggle({ name, loaded, isBase }: PackageInfo): Promise<void> {
  if (isBase || store().loadingPackages.has(name)) return
  store().addLoadingPackage(name)
  store().setPackageLoaded(name, !loaded)
  const reply = await (loaded
    ? runRouted(`detach(${rStr(`package:${name}`)}, unload = TRUE)`, () => rClient.unloadPackage(name))
    : runRouted(`library(${rName(name)})`, () => rClient.loadPackage(name)))
  // R may have sent the list anew before it came to this.
  store().setPackageLoaded(name, reply.success ? !loaded : loaded)
  store().removeLoadingPackage(name)
}

/**
 * Has a second R run `code`. The reply only says that the job has started: its output goes to the console, and the
 * list is refreshed once more when it ends.
 */
export async function startJob(code: string) {
  echoCode(code)
  const reply = await settled(rClient.installPackage(code))
  if (reply.success) void store().refreshPackages()
  return reply
}

async function startJobFromMenu(code: string): Promise<void> {
  const reply = await startJob(code)
  if (!reply.success) consoleError(reply.error)
}

export async function doUpdate({ name, libPath }: InstalledPackage): Promise<void> {
  await startJobFromMenu(installCode([name], store().repository, libPath))
}

/** Updates at once unless the package is known to be current; then `onCurrent` gets its version. */
export async function handleContextUpdate(target: InstalledPackage, onCurrent: (installedVer: string) => void) {
  const check = await settled(rClient.checkPackageVersion(target.name, target.libPath))
  if (check.success && check.upToDate) onCurrent(check.installed ?? '')
  else await doUpdate(target)
}

export const handleContextRemove = ({ name, libPath }: InstalledPackage) => startJobFromMenu(removeCode(name, libPath))
