/** The one key of an R object: its access path and its environment's name. */
export const selKey = (accessPath: string, envName: string) => `${accessPath}::${envName}`
