/** The last segment of a path; both separators count on every system. */
export const basename = (path: string) => path.replace(/^.*[/\\]/s, '')

/** All before the last segment, with the separator. */
export const folderOf = (path: string) => path.slice(0, path.length - basename(path).length)

/** What follows the last dot, in lower case. */
export const getExt = (name: string) => /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? ''
