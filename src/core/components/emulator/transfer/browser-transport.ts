/*
 * Downloads and uploads with the browser's own request APIs and turns failed transfers into
 * `TransferError`. In both directions an `IdleTimeout` wraps the caller's signal: progress
 * restarts it, the request obeys its signal, and it is stopped however the request ends. `fail`
 * looks at the caller's signal instead, which tells a cancellation from a lost or silent
 * connection.
 */
import type { FileSystem } from '@/core/files'
import { TransferError } from '@/core/files/errors'
import { createSiteBoundRequest } from '@/core/site-bound-request'
import { IdleTimeout } from '@/core/util/idle-timeout'
import type { ReceivedFile } from '@/core/sites/calls/received-file'
import { isPortalPage } from '@/core/util/redirects'
import {
  refusedAnswer,
  type Transport,
  type FileRequest,
  type FormRequest,
  type Listener,
  type UploadAnswer,
} from './transport'

/** Transfers files with fetch and XMLHttpRequest; the site must allow CORS. */
export class BrowserTransport implements Transport {
  constructor(private readonly files: FileSystem) {}

  async receive(
    { url, headers, path }: FileRequest,
    { report, signal }: Listener,
  ): Promise<ReceivedFile> {
    const idle = new IdleTimeout(signal)
    const read = async () => {
      // The HTTP cache could be stale, and would store the URL with the token on disk.
      const request = fetch(url, { headers, signal: idle.signal, cache: 'no-store' })
      const response = await request.catch(() => fail(signal))
      // Thrown outside the `catch` above, so a refusal keeps its status instead of becoming
      // NO_ANSWER.
      if (!response.ok) throw refusedAnswer(response.status, response.statusText)
      if (isPortalPage(url, response)) throw new TransferError(TransferError.NO_ANSWER)
      const onProgress: Listener['report'] = (progress) => {
        idle.restart()
        report(progress)
      }
      const content = await readWithProgress(response, onProgress).catch(() => fail(signal))
      return { content, contentType: response.headers.get('Content-Type') ?? '' }
    }
    // The timeout ends before the file is written, so a slow disk does not count as silence. The
    // whole content is in memory by then, and a failed download writes nothing.
    const { content, contentType } = await read().finally(() => idle.stop())
    await this.files.writeFile(path, content)
    return { size: content.size, contentType }
  }

  async send(request: FormRequest, listener: Listener): Promise<UploadAnswer> {
    const form = new FormData()
    for (const [name, value] of Object.entries(request.params)) form.append(name, value)
    const content = await request.file.file()
    form.append(request.field, new File([content], request.name, { type: request.type }))

    // XMLHttpRequest, because fetch reports no upload progress.
    const call = createSiteBoundRequest(request.url)
    // Headers can be set only after `open`.
    call.open(request.method, request.url)
    for (const [name, value] of Object.entries(request.headers)) call.setRequestHeader(name, value)
    const idle = new IdleTimeout(listener.signal)
    call.upload.onprogress = (progress) => {
      idle.restart()
      listener.report(progress)
    }
    // Once everything is sent there is no more upload progress, though the site may still be
    // working on the file.
    call.upload.onload = () => idle.awaitAnswer(content.size)
    call.onprogress = () => idle.restart()
    await finish(call, form, idle.signal)
      .catch(() => fail(listener.signal))
      .finally(() => idle.stop())
    // `onload` fires for any HTTP status, so unlike `receive` this also returns refusals, and the
    // caller has to check `responseCode`.
    return { bytesSent: content.size, responseCode: call.status, response: call.responseText }
  }
}

/** Reads the response body and reports progress per chunk. */
function readWithProgress(response: Response, report: Listener['report']): Promise<Blob> {
  // A missing header gives 0, so the length is not computable once bytes have arrived.
  const total = Number(response.headers.get('Content-Length'))
  let loaded = 0
  const counter = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(piece, controller) {
      // With a Content-Length of 300 and 1000 unpacked bytes, the total counts as known at 200
      // loaded bytes but no longer at 400.
      loaded += piece.length
      // The body of a compressed response is longer than its Content-Length, which then is no total.
      report({ loaded, total, lengthComputable: loaded <= total })
      controller.enqueue(piece)
    },
  })
  return new Response(response.body?.pipeThrough(counter)).blob()
}

function fail(signal: AbortSignal): never {
  throw new TransferError(signal.aborted ? TransferError.ABORT_ERR : TransferError.NO_ANSWER)
}

function finish(call: XMLHttpRequest, form: FormData, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    call.onload = () => resolve()
    call.onerror = call.onabort = () => reject()
    signal.addEventListener('abort', () => call.abort())
    // A signal that is already aborted fires no further event, so the listener above would never
    // run and the request would still go out.
    if (signal.aborted) reject()
    else call.send(form)
  })
}
