/** Random-access bytes, so that large files need not be held in memory. */
export interface Content {
  size: number
  /** The bytes from `start` to `end` (exclusive). */
  read(start: number, end: number): Uint8Array
}

export interface Answer {
  status: number
  headers: Record<string, string>
  body: Content
  /** Bytes per second; unthrottled when absent. */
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
