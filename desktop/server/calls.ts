import type { HostOperations, HostProgress } from '../host-api.ts'

export type Bytes = AsyncIterable<Uint8Array>

/** The context that an operation gets besides its input. */
export interface Call {
  /** The request body. */
  content: Bytes
  /** The window's User-Agent, Accept-Language and Content-Type, to forward to sites. */
  headers: Record<string, string>
  /** Aborts when the page disconnects. */
  signal: AbortSignal
  report(progress: HostProgress): void
}

/** An operation's result, with a binary body as a stream. */
type Answer<T> = T extends { body: ArrayBuffer } ? Omit<T, 'body'> & { body: Bytes } : T

export type Operations = {
  [K in keyof HostOperations]: (
    input: Parameters<HostOperations[K]>[0],
    call: Call,
  ) => Answer<ReturnType<HostOperations[K]>> | Promise<Answer<ReturnType<HostOperations[K]>>>
}
