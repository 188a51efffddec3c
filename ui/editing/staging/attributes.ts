import { qualifiedPath, rStr } from '@/core/r/code'
import type { ColumnInfo } from '@/core/r/protocol'
import { cellValueCode } from '@/dataviewer/code/cell-code'
import { isFactorColumn, isNumberColumn } from '@/dataviewer/column-types'
import { triggerDataViewerRefresh } from '@/dataviewer/refresh-registry'
import { spatialStore, stagedEditsOf } from '../edited-layer'
import { sameObject } from '../session'
import { type AttributePrompt, editStore } from '../store'
import { checkRowsUnchanged } from './checks'
import { inTurn, runOrThrow } from './turns'

/** What R reads as a number; JavaScript would also take 0b11 and 0o7. */
const R_NUMBER = /^[+-]?((\d+\.?\d*|\.\d+)(e[+-]?\d+)?|0x[\da-f]+)$/i
const TIME_TYPES = ['Date', 'IDate', 'POSIXct']

/** The R value of what was typed for a column of that type. `column` is the column's R expression. */
export function rValueFor(type: string, typed: string, column: string): string {
  const text = typed.trim()
  if (/^(NA)?$/i.test(text)) return 'NA'
  if (type === 'logical') return /^(TRUE|FALSE|T|F)$/i.test(text) ? text.toUpperCase() : 'NA'
  if (isNumberColumn(type))
    return R_NUMBER.test(text) && Number.isFinite(Number(text.replace(/^[+-]/, ''))) ? text : 'NA'
  return TIME_TYPES.includes(type) ? cellValueCode(type, text, column) : rStr(text)
}

export type TypedAttribute = ColumnInfo & { text: string }

/** One assignment per filled field. */
export function attributeCode(
  { accessPath, envName, row }: AttributePrompt,
  fields: readonly TypedAttribute[],
): string {
  const path = qualifiedPath(accessPath, envName)
  return fields
    .filter(({ text }) => text.trim() !== '')
    .flatMap(({ name, type, text }) => {
      const column = `${path}[[${rStr(name)}]]`
      const value = rValueFor(type, text, column)
      const assignment = `${path}[${row + 1}L, ${rStr(name)}] <- ${value}`
      // Without the level, R would store NA in place of the text.
      const needsLevel = isFactorColumn(type) && value !== 'NA'
      return needsLevel ? [`levels(${column}) <- union(levels(${column}), ${value})`, assignment] : assignment
    })
    .join('\n')
}

/** Writes the fields into the prompt's row and closes the prompt, whether R takes them or not. */
export async function saveAttributes(prompt: AttributePrompt, fields: readonly TypedAttribute[]): Promise<void> {
  const code = attributeCode(prompt, fields)
  if (code) {
    await inTurn(async () => {
      const meta = Object.values(spatialStore().pendingEditMeta).find((group) => sameObject(group, prompt))
      if (meta) await checkRowsUnchanged(meta, stagedEditsOf(meta))
      await runOrThrow(code)
    })
    triggerDataViewerRefresh(prompt.accessPath, prompt.envName)
  }
  // The user may have drawn on, and been asked about the next row.
  if (editStore().attributePrompt === prompt) editStore().setAttributePrompt(null)
}
