import { type Column, isFactorColumn, isNumberColumn } from '@/core/column-types'
import { isDecimal } from '@/core/decimal'
import { qualifiedPath, rStr } from '@/core/r/code'
import { inTurn, runOrThrow } from '@/core/r/turns'
import { triggerDataViewerRefresh } from '@/core/refresh-registry'
import { cellValueCode, checkForm, isWrittenThroughColumn } from '@/core/tables/cell-code'
import type { TableShape } from '@/core/tables/table-shape'
import { type AttributePrompt, editStore } from '../store'
import { checkRowsUnchanged } from './checks'

/** Text in one of these columns would turn the whole column into text. */
const OTHER_NUMBERS = ['units', 'difftime', 'integer64']
const TIMES = ['Date', 'IDate', 'POSIXct', 'POSIXlt', 'hms', 'ITime']

const isMissing = (text: string) => /^(NA)?$/i.test(text.trim())
/** JavaScript would also take 0b11 and 0o7. */
const isRNumber = (text: string) =>
  (isDecimal(text) || /^[+-]?0x[\da-f]+$/i.test(text)) && Number.isFinite(Number(text.replace(/^[+-]/, '')))

/** The R value of what was typed for a column of that type, whose R expression is `column`. Throws for none. */
export function rValueFor(type: string, typed: string, column: string): string {
  const text = typed.trim()
  if (isMissing(text)) return 'NA'
  if (type === 'logical') {
    if (!/^(TRUE|FALSE|T|F)$/i.test(text)) throw new Error(`${rStr(text)} is not TRUE, FALSE or NA`)
    return text.toUpperCase()
  }
  const holdsNumbers = isNumberColumn(type) || OTHER_NUMBERS.includes(type)
  if (holdsNumbers && !isRNumber(text)) throw new Error(`${rStr(text)} is not a number such as 12500 or 12.5`)
  checkForm(type, text)
  return holdsNumbers || TIMES.includes(type) ? cellValueCode(type, text, column) : rStr(text)
}

export type TypedAttribute = Column & { text: string }

const KNOWN_TYPES = [...OTHER_NUMBERS, ...TIMES, 'numeric', 'double', 'integer', 'logical', 'character']
const PLAIN_TYPES: Record<string, string> = { double: 'numeric', integer: 'integer', logical: 'logical' }

/** A class such as `labelled` doesn't tell what the column holds, and one text would turn all its numbers into text. */
function valueType({ name, type, storage = '' }: Column): string {
  if (['nested', 'complex', 'raw'].includes(storage)) throw new Error(`${name} can only be filled in from the console`)
  return (!KNOWN_TYPES.includes(type) && PLAIN_TYPES[storage]) || type
}

/** One assignment per field. */
export function attributeCode(table: TableShape, row: number, fields: readonly TypedAttribute[]): string {
  const lines = fields.flatMap((field) => {
    const { name, type, text } = field
    const column = `${table.path}[[${rStr(name)}]]`
    const cell = isWrittenThroughColumn(table, type)
      ? `${column}[${row + 1}L]`
      : `${table.path}[${row + 1}L, ${rStr(name)}]`
    const value = rValueFor(valueType(field), text, column)
    // Without the level, R would store NA in place of the text.
    const needsLevel = isFactorColumn(type) && value !== 'NA'
    return [...(needsLevel ? [`levels(${column}) <- union(levels(${column}), ${value})`] : []), `${cell} <- ${value}`]
  })
  return lines.join('\n')
}

/**
 * Writes the filled fields into the prompt's row and closes the prompt, whether R takes them or not. Throws, and
 * leaves it open, for a text that is no value of its column.
 */
export async function saveAttributes(prompt: AttributePrompt, fields: readonly TypedAttribute[]): Promise<void> {
  const { accessPath, envName, row } = prompt
  const filled = fields.filter(({ text }) => text.trim() !== '')
  for (const field of filled) rValueFor(valueType(field), field.text, field.name)
  if (filled.length > 0) {
    await inTurn(async () => {
      const table = await checkRowsUnchanged(prompt, [row])
      await runOrThrow(attributeCode({ ...table, path: qualifiedPath(accessPath, envName) }, row, filled))
    })
    triggerDataViewerRefresh(accessPath, envName)
  }
  // The user may have drawn on, and been asked about the next row.
  if (editStore().attributePrompt === prompt) editStore().setAttributePrompt(null)
}
