/*
 * Passes downloads and uploads to the host and brings its answers into the form that `Transport`
 * prescribes. `toOptions` adapts the caller's listener on the way in, and `fail` translates the
 * host's error codes on the way out.
 */
import { TransferError } from '@/core/files/errors'
import type { Host, HostCallOptions } from '@/core/host'
import type { ReceivedFile } from '@/core/sites/calls/received-file'
import type { HostError } from '../../../../../desktop/host-api.ts'
import {
  refusedAnswer,
  type Transport,
  type FileRequest,
  type FormRequest,
  type Listener,
  type UploadAnswer,
} from './transport'

/** Transfers files in the main process, which is free of CORS and streams to disk. */
export class DesktopTransport implements Transport {
  constructor(private readonly host: Host) {}

  async receive(request: FileRequest, listener: Listener): Promise<ReceivedFile> {
    const answer = await this.host.call('download', request, toOptions(listener)).catch(fail)
    // The header is looked up in lower case; without one the content type is empty.
    return { size: answer.entry.size, contentType: answer.headers['content-type'] ?? '' }
  }

  async send({ file, ...request }: FormRequest, listener: Listener): Promise<UploadAnswer> {
    // The host gets the file's path in place of the entry object, and reads the content itself.
    const input = { ...request, path: file.fullPath }
    const answer = await this.host.call('upload', input, toOptions(listener)).catch(fail)
    return { bytesSent: answer.bytesSent, responseCode: answer.status, response: answer.text }
  }
}

function toOptions({ report, signal }: Listener): HostCallOptions {
  return {
    signal,
    // A total of 0 means that the length is unknown, so 500 loaded bytes of 0 are reported as not
    // computable.
    onProgress: ({ loaded, total }) => report({ loaded, total, lengthComputable: total > 0 }),
  }
}

/** Throws a `TransferError` if the transfer has failed; errors of the file system pass through unchanged. */
function fail(error: HostError): never {
  const { code, status = 0, statusText = '' } = error
  if (code === 'HTTP') throw refusedAnswer(status, statusText)
  if (code === 'ABORT') throw new TransferError(TransferError.ABORT_ERR)
  if (code === 'CONNECTION') throw new TransferError(TransferError.NO_ANSWER)
  throw error
}
