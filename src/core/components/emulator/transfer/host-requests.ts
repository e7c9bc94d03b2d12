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
        return noAnswer(error as HostError)
      }
    },
    sendSync(request) {
      if (isSameOrigin(request.url)) return browser.sendSync(request)
      try {
        return host.callSync('http', describe(request), request.body)
      } catch (error) {
        return noAnswer(error as HostError)
      }
    },
  }
}

function isSameOrigin(url: string): boolean {
  return URL.canParse(url, location.href) && new URL(url, location.href).origin === location.origin
}

function describe({ method, url, headers, timeout, isIdempotent }: RawRequest): HostRequest {
  return { method, url, headers, timeout, isIdempotent }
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

function noAnswer({ message }: HostError): RawAnswer {
  return { status: 0, statusText: message, headers: {}, body: '' }
}
