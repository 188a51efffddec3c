/*
 * Reads the style sheets' unicode ranges and searches our own sources for characters outside them.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'

const ROOT = join(import.meta.dirname, '../../..')
const read = (file: string) => readFileSync(join(ROOT, file), 'utf8')

/** Matches the characters that none of the style sheets' fonts claims. */
function outside(...sheets: string[]): RegExp {
  const ranges = sheets.flatMap((sheet) => read(sheet).match(/(?<=U\+)[\dA-F-]+/gi) ?? [])
  return new RegExp(`[^${ranges.map((range) => range.replace(/\w+/g, '\\u{$&}')).join('')}]`, 'gu')
}

test('no text of ours needs a font that the machine may lack', () => {
  const foreign = outside('node_modules/@fontsource-variable/inter/index.css', 'ui/core/style.css')
  // Test files are left out by the lookbehind, so they may hold any character.
  const sources = ['ui', 'shell', 'r/lib']
    .flatMap((folder) => readdirSync(join(ROOT, folder), { recursive: true }).map((file) => `${folder}/${file}`))
    .filter((file) => /(?<!\.test)\.(tsx?|html|css|R)$/.test(file))
  const found = sources.flatMap((file) => (read(file).match(foreign) ?? []).map((sign) => `${sign} in ${file}`))
  expect(found).toEqual([])
})
