import type { HostOperations, HostProgress } from '../host-api.ts'

export type Bytes = AsyncIterable<Uint8Array>

/** What an operation knows of the call besides its input. */
export interface Call {
  /** What the page sent along. */
  content: Bytes
  /** Headers with which a site hears the window's browser and language. */
  headers: Record<string, string>
  /** Aborts when the page no longer waits. */
  signal: AbortSignal
  report(progress: HostProgress): void
}

/** What an operation gives back: bytes travel as a stream. */
type Answer<T> = T extends { body: ArrayBuffer } ? Omit<T, 'body'> & { body: Bytes } : T

export type Operations = {
  [K in keyof HostOperations]: (
    input: Parameters<HostOperations[K]>[0],
    call: Call,
  ) => Answer<ReturnType<HostOperations[K]>> | Promise<Answer<ReturnType<HostOperations[K]>>>
}
