/** Bytes that can be read from any place, so that large files need no memory. */
export interface Content {
  size: number
  /** The bytes from `start` up to, without, `end`. */
  read(start: number, end: number): Uint8Array
}

export interface Answer {
  status: number
  headers: Record<string, string>
  body: Content
  /** Bytes a second; without it as fast as it goes. */
  speed?: number
}

export function contentOf(bytes: Uint8Array): Content {
  return { size: bytes.length, read: (start, end) => bytes.subarray(start, end) }
}

export function answer(type: string, body: string, status = 200): Answer {
  return { status, headers: { 'Content-Type': type }, body: contentOf(Buffer.from(body)) }
}

export function json(value: unknown, status = 200): Answer {
  return answer('application/json; charset=utf-8', JSON.stringify(value ?? null), status)
}

export function redirect(location: string, headers: Record<string, string> = {}): Answer {
  const body = contentOf(Buffer.alloc(0))
  return { status: 303, headers: { ...headers, Location: location }, body }
}
