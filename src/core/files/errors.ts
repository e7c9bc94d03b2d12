import { ExpectedError, logFailure } from '@/kernel/log'

/** A failed file operation, the same in the browser and in the desktop program. */
export class FileError extends ExpectedError {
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

/** The error for a file that turns out to be a folder, or the other way round. */
export function wrongKind(path: string, expected: 'file' | 'folder'): FileError {
  return new FileError(FileError.TYPE_MISMATCH_ERR, `${path} is no ${expected}.`)
}

/** A failed upload or download. */
export class TransferError {
  static readonly FILE_NOT_FOUND_ERR = 1
  static readonly INVALID_URL_ERR = 2
  static readonly CONNECTION_ERR = 3
  static readonly ABORT_ERR = 4
  /** There was no response. */
  static readonly NO_ANSWER = -1
  /** The account gets no files until its user has done something, such as signing in again. */
  static readonly ACCOUNT_ERR = -2

  constructor(
    readonly code: number,
    readonly http_status?: number,
    /** The HTTP status text. */
    readonly body?: string,
  ) {}
}

/** A rejection handler that ignores only "not found". */
export function ignoreMissing(error: unknown): undefined {
  const isMissing = error instanceof FileError && error.code === FileError.NOT_FOUND_ERR
  if (!isMissing) throw error
}

/** The HTTP statuses of a file that its site does not have any more, or keeps from the user. */
const lostStatuses = [403, 404, 410]

/** A rejection handler that ignores only the loss of a file at its site, which no retry would change. */
export function ignoreLost(error: unknown): undefined {
  const { http_status: status = 0 } = (error ?? {}) as Partial<TransferError>
  if (!lostStatuses.includes(status)) throw error
  logFailure('A file is gone from its site', error)
}
