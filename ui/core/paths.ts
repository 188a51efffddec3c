/** The last segment of a path; both separators count on every system. */
export const basename = (path: string) => path.replace(/^.*[/\\]/s, '')

/** What follows the last dot, in lower case. */
export const getExt = (name: string) => /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? ''
