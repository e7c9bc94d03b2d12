import type { IncomingMessage } from 'node:http'
import { decodeForm, type Fields } from './form.ts'

/** A request, with its URL relative to the site. */
export interface SiteRequest {
  method: string
  /** Such as `/webservice/pluginfile.php`. */
  script: string
  /** What follows the script in the address, decoded, such as `/1021/mod_page/intro/cell.png`. */
  rest: string
  /** The address with its query, relative to the site. */
  address: string
  query: Record<string, string>
  headers: IncomingMessage['headers']
  cookies: Record<string, string>
  body: Buffer
  /** The fields of a form post; empty for any other body. */
  form: Fields
}

export async function readRequest(request: IncomingMessage, address: string): Promise<SiteRequest> {
  const { pathname, searchParams } = new URL(address, 'http://site')
  const path = pathname.endsWith('/') ? `${pathname}index.php` : pathname
  const [, script, rest] = path.match(/^(.*?\.php)(\/.*)?$/) ?? [path, path]
  const body = await readBody(request)
  return {
    method: request.method ?? 'GET',
    script,
    rest: decode(rest ?? ''),
    address,
    query: Object.fromEntries(searchParams),
    headers: request.headers,
    cookies: readCookies(request.headers.cookie),
    body,
    form: isForm(request) ? decodeForm(body.toString()) : {},
  }
}

/** The value of a form field; empty when it is missing or nested. */
export function field({ form }: Pick<SiteRequest, 'form'>, name: string): string {
  const value = form[name]
  return typeof value === 'string' ? value : ''
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const parts: Buffer[] = []
  for await (const part of request) parts.push(part)
  return Buffer.concat(parts)
}

function isForm({ headers }: IncomingMessage): boolean {
  return !!headers['content-type']?.startsWith('application/x-www-form-urlencoded')
}

function readCookies(header = ''): Record<string, string> {
  return Object.fromEntries(header.split('; ').map((cookie) => cookie.split('=', 2)))
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
