import { rStr } from '@/core/r/code'
import type { ConsoleEntry } from '@/core/stores/session'

const COMMENT = '# '

/** The script without the comment for a line of output, if that still stands at its end. */
export function withoutOutput(script: string, entry: ConsoleEntry): string {
  const comment = `\n${appendEntries('', [entry], true)}`
  return script.endsWith(comment) ? script.slice(0, -comment.length) : script
}

/** The lines without which `code` would run only in our session; none if the script has them already. */
function preamble(code: string, script: readonly string[], functionsScript: string): string[] {
  const name = /\btervik_\w+(?=\()/.exec(code)?.[0]
  const load = `source(${rStr(functionsScript)}, chdir = TRUE)`
  if (!name || script.some((line) => line.endsWith(load))) return []
  return [
    '# Outside Tervik, this brings the functions whose names begin with tervik_.',
    `if (!exists("${name}")) ${load}`,
  ]
}

/** A script with the console's entries appended: code as it is and, if wanted, what R answered as comments. */
export function appendEntries(
  script: string,
  entries: readonly ConsoleEntry[],
  withOutput: boolean,
  functionsScript: string | null = null,
): string {
  const lines = script === '' ? [] : script.split('\n')
  for (const { type, text } of entries) {
    if (type === 'input') {
      if (functionsScript) lines.push(...preamble(text, lines, functionsScript))
      lines.push(text)
    } else if (withOutput && type !== 'info') {
      // Output comes line by line: the empty comment that the last line break began takes the next line.
      if (lines.at(-1) === COMMENT) lines.pop()
      for (const line of text.split(/\r\n|\r|\n/)) lines.push(COMMENT + line)
    }
  }
  return lines.join('\n')
}
