/*
 * Carries HTTP exchanges between sites and the page or the program's files. `http` hands the
 * response on as a stream, `download` writes it to a file, and `upload` streams a file out as part
 * of a form. Each of them wraps the call's abort signal in an `IdleTimeout`, stops that when the
 * response is there or the request has failed, and then lets it watch the response body.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { IdleTimeout } from '../../src/core/util/idle-timeout.ts'
import { isPortalPage } from '../../src/core/util/redirects.ts'
import type { Call } from '../server/calls.ts'
import {
  withLimit,
  withProgress,
  withTimeout,
  describe,
  joinHeaders,
  readAll,
  receive,
  send,
  sendWithinSite,
} from './exchange.ts'
import { Failure } from '../failure.ts'
import { makeFileForm } from './file-form.ts'
import type { Files } from '../files/files.ts'
import type { Folder } from '../files/folder.ts'
import type { HostRequest, HostUpload } from '../host-api.ts'
import { mimeType } from '../server/mime-types.ts'

type OwnHeaders = Record<string, string> | undefined

/** Makes HTTP requests for the page, which CORS would keep from reading the responses. */
export class Transfers {
  constructor(
    private readonly folder: Folder,
    private readonly files: Files,
  ) {}

  async http(request: HostRequest, call: Call) {
    const { method, url, headers, timeout, maxBytes, isIdempotent } = request
    // GET and HEAD requests cannot carry a body in fetch. Others are read whole, so the `body`
    // callback below can hand out the same bytes more than once.
    const body = ['GET', 'HEAD'].includes(method) ? undefined : await readAll(call.content)
    // A timeout of 0 counts as none; then just the call's own signal applies.
    const idle = new IdleTimeout(timeout ? withTimeout(call.signal, timeout) : call.signal)
    const options = { method, headers: joinHeaders(call.headers, headers), signal: idle.signal }
    const response = await (
      body
        ? sendWithinSite(url, call, { ...options, isIdempotent, body: () => body })
        : send(url, call, options)
    ).finally(() => idle.stop())
    // The content is not awaited, so the record can go to the page before the body has arrived.
    const content = idle.watch(receive(response, call))
    return { ...describe(response), body: withLimit(content, maxBytes) }
  }

  async download(input: { url: string; path: string; headers?: OwnHeaders }, call: Call) {
    const idle = new IdleTimeout(call.signal)
    const response = await send(input.url, call, {
      // With compression, Content-Length would not be the total for progress.
      headers: joinHeaders({ ...call.headers, 'accept-encoding': 'identity' }, input.headers),
      signal: idle.signal,
    }).finally(() => idle.stop())
    // Nobody will read the body of a refused response, so it is cancelled to release the
    // connection.
    if (!response.ok) {
      await response.body?.cancel()
      const { status, statusText } = response
      throw new Failure({ code: 'HTTP', message: `${status} ${statusText}`, status, statusText })
    }
    // Comes after the status check because such a page arrives with a successful status and would
    // be saved as the file.
    if (isPortalPage(input.url, response)) {
      await response.body?.cancel()
      throw new Failure({ code: 'CONNECTION', message: 'A web page came in place of the file.' })
    }
    // A server may compress in spite of the request header. Its Content-Length then counts other
    // bytes than the decoded ones, so the total is 0, as it also is without the header:
    // `Number(null)` is 0.
    const isCompressed = response.headers.has('content-encoding')
    const total = isCompressed ? 0 : Number(response.headers.get('content-length'))
    const content = withProgress(idle.watch(receive(response, call)), total, call)
    return {
      ...describe(response),
      entry: await this.files.writeFile(input, content, { flush: false }),
    }
  }

  async upload(input: HostUpload, call: Call) {
    const { method = 'POST', url, headers, params = {}, field = 'file' } = input
    const path = await this.folder.locate(input.path)
    // Measured once, before reading, for the progress, the form and `bytesSent`. The file has to
    // keep this length until it is sent.
    const { size } = await stat(path)
    const { name = basename(path), type = mimeType(path) } = input
    const idle = new IdleTimeout(call.signal)
    // Opens a new stream at each call, so a second reading would start at the first byte.
    async function* read() {
      // A chunk is read only when the one before it has been written, so each tells that bytes still move.
      for await (const chunk of withProgress(createReadStream(path), size, call)) {
        idle.restart()
        yield chunk
      }
      // Reached after the last chunk, when no further chunk can restart the timer and the site's
      // answer is still to come.
      idle.awaitAnswer(size)
    }
    const form = makeFileForm(params, { field, name, type, size, read })
    // The form's own headers follow the caller's, as they must describe the body that is really
    // sent. Fetch demands `duplex` for a streamed body.
    const response = await sendWithinSite(url, call, {
      method,
      headers: joinHeaders(call.headers, {
        ...headers,
        'content-type': form.type,
        // Many servers refuse a chunked upload.
        'content-length': String(form.size),
      }),
      body: form.read,
      duplex: 'half',
      signal: idle.signal,
    }).finally(() => idle.stop())
    const text = (await readAll(idle.watch(receive(response, call)))).toString()
    return { ...describe(response), text, bytesSent: size }
  }
}
