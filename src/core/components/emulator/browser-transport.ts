import type { FileSystem } from '@/core/files'
import { TransferError } from '@/core/files/errors'
import {
  refusedAnswer,
  type Transport,
  type FileRequest,
  type FormRequest,
  type Listener,
  type UploadAnswer,
} from './transport'

/** Carries files with the browser's own requests, as far as sites let it read their answers. */
export class BrowserTransport implements Transport {
  constructor(private readonly files: FileSystem) {}

  async receive({ url, headers, path }: FileRequest, { report, signal }: Listener): Promise<void> {
    // What the browser keeps may be old, and would lie on the disk with the token in its address.
    const request = fetch(url, { headers, signal, cache: 'no-store' })
    const answer = await request.catch(() => fail(signal))
    if (!answer.ok) throw refusedAnswer(answer.status, answer.statusText)
    const content = await count(answer, report).catch(() => fail(signal))
    await this.files.writeFile(path, content)
  }

  async send(request: FormRequest, listener: Listener): Promise<UploadAnswer> {
    const form = new FormData()
    for (const [name, value] of Object.entries(request.params)) form.append(name, value)
    const content = await request.file.file()
    form.append(request.field, new File([content], request.name, { type: request.type }))

    // Only this kind of request tells how much of a body has left.
    const call = new XMLHttpRequest()
    call.open(request.method, request.url)
    for (const [name, value] of Object.entries(request.headers)) call.setRequestHeader(name, value)
    call.upload.onprogress = listener.report
    await finish(call, form, listener.signal)
    return { bytesSent: content.size, responseCode: call.status, response: call.responseText }
  }
}

/** Reads the whole answer and tells of each piece that arrives. */
function count(answer: Response, report: Listener['report']): Promise<Blob> {
  const total = Number(answer.headers.get('Content-Length'))
  let loaded = 0
  const counter = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(piece, controller) {
      loaded += piece.length
      // A packed answer tells its packed size.
      report({ loaded, total, lengthComputable: loaded <= total })
      controller.enqueue(piece)
    },
  })
  return new Response(answer.body?.pipeThrough(counter)).blob()
}

function fail(signal: AbortSignal): never {
  throw new TransferError(signal.aborted ? TransferError.ABORT_ERR : TransferError.NO_ANSWER)
}

function finish(call: XMLHttpRequest, form: FormData, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    call.onload = () => resolve()
    call.onerror = () => reject(new TransferError(TransferError.NO_ANSWER))
    call.onabort = () => reject(new TransferError(TransferError.ABORT_ERR))
    signal.addEventListener('abort', () => call.abort())
    if (signal.aborted) reject(new TransferError(TransferError.ABORT_ERR))
    else call.send(form)
  })
}
