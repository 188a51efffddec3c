export const errorMessage = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The system's code of a failure, such as "ENOENT". */
export const errorCode = (error: unknown): string =>
  error instanceof Error && 'code' in error ? String(error.code) : ''
