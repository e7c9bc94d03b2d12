import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Call } from '../server/calls.ts'
import { count, describe, joinHeaders, readAll, receive, send } from './exchange.ts'
import { Failure } from '../failure.ts'
import { makeFileForm } from './file-form.ts'
import type { Files } from '../files/files.ts'
import type { Folder } from '../files/folder.ts'
import type { HostRequest, HostUpload } from '../host-api.ts'
import { mimeType } from '../server/mime-types.ts'

type OwnHeaders = Record<string, string> | undefined

/** Talks to sites in the page's place, which may not read the answers of other origins itself. */
export class Transfers {
  constructor(
    private readonly folder: Folder,
    private readonly files: Files,
  ) {}

  async http({ method, url, headers, timeout }: HostRequest, call: Call) {
    const signals = timeout ? [call.signal, AbortSignal.timeout(timeout)] : [call.signal]
    const response = await send(url, call, {
      method,
      headers: joinHeaders(call.headers, headers),
      signal: AbortSignal.any(signals),
      body: ['GET', 'HEAD'].includes(method) ? undefined : await readAll(call.content),
    })
    return { ...describe(response), body: receive(response, call) }
  }

  async download(input: { url: string; path: string; headers?: OwnHeaders }, call: Call) {
    const response = await send(input.url, call, {
      // A packed answer would hide how much is still to come.
      headers: joinHeaders({ ...call.headers, 'accept-encoding': 'identity' }, input.headers),
    })
    if (!response.ok) {
      await response.body?.cancel()
      const { status, statusText } = response
      throw new Failure({ code: 'HTTP', message: `${status} ${statusText}`, status, statusText })
    }
    const isPacked = response.headers.has('content-encoding')
    const total = isPacked ? 0 : Number(response.headers.get('content-length'))
    const content = count(receive(response, call), total, call)
    return { ...describe(response), entry: await this.files.writeFile(input, content) }
  }

  async upload(input: HostUpload, call: Call) {
    const { method = 'POST', url, headers, params = {}, field = 'file' } = input
    const path = await this.folder.locate(input.path)
    const { size } = await stat(path)
    const { name = basename(path), type = mimeType(path) } = input
    const read = () => count(createReadStream(path), size, call)
    const form = makeFileForm(params, { field, name, type, size, read })
    const response = await send(url, call, {
      method,
      headers: joinHeaders(call.headers, {
        ...headers,
        'content-type': form.type,
        // Many sites refuse a form whose length they do not hear beforehand.
        'content-length': String(form.size),
      }),
      body: form.read(),
      duplex: 'half',
    })
    const text = (await readAll(receive(response, call))).toString()
    return { ...describe(response), text, bytesSent: size }
  }
}
