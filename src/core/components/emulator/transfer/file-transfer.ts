import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { getFileExtension, getMimeType } from '@/core/files/mime'
import type { ReceivedFile } from '@/core/sites/calls/received-file'
import type { TransferProgress } from '@/core/sites/types'
import { BrowserTransport } from './browser-transport'
import type { Transport, UploadAnswer } from './transport'
import { DesktopTransport } from './desktop-transport'
import { takeCredentials } from './url-credentials'

export interface UploadOptions {
  /** The form field that carries the file; "file" when missing. */
  fileKey?: string
  /** The name under which the site stores the file; its own when missing. */
  fileName?: string
  /** The MIME type to use if the file's extension is unknown. */
  mimeType?: string
  headers?: Record<string, string>
  /** PUT, or else POST. */
  httpMethod?: string
  /** Text fields of the form. */
  params?: Record<string, string>
}

/** Headers that the transport sets itself. */
const managedHeaders = ['connection', 'content-type']

/** Downloads to and uploads from the application's files. Fails with a `TransferError`. */
export class EmulatorFileTransfer {
  readonly #transport: Transport

  constructor(private readonly qx: Services) {
    const { $qxHost: host, $qxFS: files } = qx
    this.#transport = host.isAvailable ? new DesktopTransport(host) : new BrowserTransport(files)
  }

  /** An existing file is replaced only by a successful response. */
  download(
    url: string,
    path: string,
    headers: Record<string, string> = {},
  ): Job<FileEntry & ReceivedFile, TransferProgress> {
    const address = takeCredentials(url)
    return new Job(async (report, signal) => {
      const request = {
        url: address.url,
        headers: { ...headers, ...address.headers },
        path: await this.qx.$qxFS.getFullPath(path),
      }
      const received = await this.#transport.receive(request, { report, signal })
      return { ...(await this.qx.$qxFS.getFile(path)), ...received }
    })
  }

  /** Uploads a file. Resolves for any HTTP status, also that of an error. */
  upload(
    path: string,
    url: string,
    options: UploadOptions = {},
  ): Job<UploadAnswer, TransferProgress> {
    const address = takeCredentials(url)
    const headers = Object.entries(options.headers ?? {}).filter(
      ([name]) => !managedHeaders.includes(name.toLowerCase()),
    )
    return new Job(async (report, signal) => {
      const file = await this.qx.$qxFS.getFile(path)
      const name = options.fileName || file.name
      const request = {
        url: address.url,
        method: options.httpMethod?.toUpperCase() === 'PUT' ? 'PUT' : 'POST',
        headers: { ...Object.fromEntries(headers), ...address.headers },
        params: options.params ?? {},
        file,
        field: options.fileKey || 'file',
        name,
        type: getMimeType(getFileExtension(name)) ?? options.mimeType ?? '',
      } as const
      return this.#transport.send(request, { report, signal })
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorFileTransfer: EmulatorFileTransfer
  }
}
