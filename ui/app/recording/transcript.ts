import type { ConsoleEntry } from '@/core/stores/session'

const COMMENT = '# '

/** The script without the comment for a line of output, if that still stands at its end. */
export function withoutOutput(script: string, entry: ConsoleEntry): string {
  const comment = `\n${appendEntries('', [entry], true)}`
  return script.endsWith(comment) ? script.slice(0, -comment.length) : script
}

/** A script with the console's entries appended: code as it is and, if wanted, what R answered as comments. */
export function appendEntries(script: string, entries: readonly ConsoleEntry[], withOutput: boolean): string {
  const lines = script === '' ? [] : script.split('\n')
  for (const { type, text } of entries) {
    if (type === 'input') {
      lines.push(text)
    } else if (withOutput && type !== 'info') {
      // Output comes line by line: the empty comment that the last line break began takes the next line.
      if (lines.at(-1) === COMMENT) lines.pop()
      for (const line of text.split(/\r\n|\r|\n/)) lines.push(COMMENT + line)
    }
  }
  return lines.join('\n')
}
