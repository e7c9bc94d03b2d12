import type { FileEntry } from '@/core/files/entries'
import { TransferError } from '@/core/files/errors'
import type { ReceivedFile } from '@/core/sites/calls/received-file'
import type { TransferProgress } from '@/core/sites/types'

export interface FileRequest {
  url: string
  headers: Record<string, string>
  /** The path to which the downloaded file is written. */
  path: string
}

export interface FormRequest {
  url: string
  method: 'POST' | 'PUT'
  headers: Record<string, string>
  /** Text fields that go before the file. */
  params: Record<string, string>
  file: FileEntry
  /** The form field that carries the file. */
  field: string
  /** The file name and MIME type in the form. */
  name: string
  type: string
}

export interface UploadAnswer {
  /** Bytes of the file. */
  bytesSent: number
  responseCode: number
  response: string
}

export interface Listener {
  report(progress: TransferProgress): void
  signal: AbortSignal
}

/** Moves files between this machine and sites. Fails with a `TransferError`. */
export interface Transport {
  /** Writes the file only for a successful response. */
  receive(request: FileRequest, listener: Listener): Promise<ReceivedFile>
  /** Sends a form with a file. Resolves for any HTTP status, also that of an error. */
  send(request: FormRequest, listener: Listener): Promise<UploadAnswer>
}

/** The `TransferError` for an HTTP error status. */
export function refusedAnswer(status: number, statusText: string): TransferError {
  const code = status === 404 ? TransferError.FILE_NOT_FOUND_ERR : TransferError.CONNECTION_ERR
  return new TransferError(code, status, statusText)
}
