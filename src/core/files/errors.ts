/** A failed file operation, the same in the browser and in the desktop program. */
export class FileError extends Error {
  static readonly NOT_FOUND_ERR = 1
  static readonly SECURITY_ERR = 2
  static readonly TYPE_MISMATCH_ERR = 11

  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}

/** For `catch`, where it does no harm that something is not there. */
export function ignoreMissing(error: unknown): undefined {
  const isMissing = error instanceof FileError && error.code === FileError.NOT_FOUND_ERR
  if (!isMissing) throw error
}
