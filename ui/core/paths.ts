/** The last segment of a path; both separators count on every system. */
export const basename = (path: string) => path.replace(/^.*[/\\]/s, '')
