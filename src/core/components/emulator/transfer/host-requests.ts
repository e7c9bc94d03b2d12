import { logFailure } from '@/kernel/log'
import type { HostError, HostRequest } from '../../../../../desktop/host-api.ts'
import type { Host } from '@/core/host'
import type { RawAnswer, RawRequest, Transport } from '@/core/http'

/**
 * Sends requests through the main process, because sites send no CORS headers. Same-origin requests
 * stay with the browser.
 */
export function hostTransport(host: Host, browser: Transport): Transport {
  return {
    async send(request) {
      if (isSameOrigin(request.url)) return browser.send(request)
      try {
        const { body, ...response } = await host.call('http', describe(request), {
          body: request.body,
        })
        return { ...response, body: convert(body, response, request) }
      } catch (error) {
        return noAnswer(error)
      }
    },
    sendSync(request) {
      if (isSameOrigin(request.url)) return browser.sendSync(request)
      try {
        return host.callSync('http', describe(request), request.body)
      } catch (error) {
        return noAnswer(error)
      }
    },
  }
}

function isSameOrigin(url: string): boolean {
  return URL.canParse(url, location.href) && new URL(url, location.href).origin === location.origin
}

function describe(request: RawRequest): HostRequest {
  const { method, url, headers, timeout, maxBytes, isIdempotent } = request
  return { method, url, headers, timeout, maxBytes, isIdempotent }
}

function convert(
  body: ArrayBuffer,
  { headers }: Pick<RawAnswer, 'headers'>,
  { responseType }: RawRequest,
): unknown {
  const type = headers['content-type'] ?? ''
  if (responseType === 'blob') return new Blob([body], { type })
  return decode(body, type.match(/charset="?([^\s;"]+)/i)?.[1])
}

function decode(body: ArrayBuffer, charset = 'utf-8'): string {
  try {
    return new TextDecoder(charset).decode(body)
  } catch {
    return new TextDecoder().decode(body)
  }
}

function noAnswer(failure: unknown): RawAnswer {
  logFailure('The main process brought no response', failure)
  return { status: 0, statusText: (failure as HostError).message, headers: {}, body: '' }
}
