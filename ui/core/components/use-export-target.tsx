import { useState } from 'react'
import { rClient } from '../r/client'
import { ConfirmDialog } from './ConfirmDialog'

const ABSOLUTE_PATH = /^([/\\]|[A-Za-z]:[/\\])/

/** The path as R's own functions would take it: "~" is R's home, and a relative one starts at `getwd()`. */
async function resolveInR(path: string): Promise<string> {
  if (ABSOLUTE_PATH.test(path)) return path
  const reply = await rClient.resolvePath(path)
  if (!reply.success) throw new Error(reply.error)
  return reply.path
}

/**
 * Where an export with typed "Directory" and "File Name" fields writes. `chooseTarget` gives the full path, or null
 * when a file is there and the user keeps it. Render `replaceQuestion` inside the export's dialog.
 */
export function useExportTarget() {
  const [asked, setAsked] = useState<{ path: string; answer(replace: boolean): void } | null>(null)

  async function chooseTarget(directory: string, fileName: string): Promise<string | null> {
    const separator = /^$|[/\\]$/.test(directory) ? '' : '/'
    const path = await resolveInR(directory + separator + fileName)
    // Without a name the path is the folder, which is not replaced: writing fails.
    if (fileName === '' || !(await desktopBridge.fs.fileStat(path)).exists) return path
    const replace = await new Promise<boolean>((answer) => setAsked({ path, answer }))
    setAsked(null)
    return replace ? path : null
  }

  const replaceQuestion = asked && (
    <ConfirmDialog
      title="Replace this file?"
      confirmLabel="Replace"
      destructive
      onConfirm={() => asked.answer(true)}
      onCancel={() => asked.answer(false)}
    >
      <span className="font-mono text-xs">{asked.path}</span> already exists.
    </ConfirmDialog>
  )

  return { chooseTarget, replaceQuestion }
}
