/** A label or a file name as a plain R variable name. */
export function toRVarName(text: string): string {
  const name = text
    .replace(/\.[^.]+$/, '')
    .replace(/[^A-Za-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
  return /^\d/.test(name) ? `data_${name}` : name || 'data'
}
