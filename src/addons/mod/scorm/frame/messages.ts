import type { ApiFunction, RuntimeSetup } from '../runtime/runtime'

/** The application's first message to the wrapper, which brings the port for all others. */
export interface Greeting {
  /** Absent when the wrapper is only to install its service worker. */
  setup?: RuntimeSetup
  /** Whether the package's files have to come through a service worker. */
  needsWorker: boolean
  /** By path: the files that a page may read with synchronous requests, which bypass the service worker. */
  files?: Map<string, Blob>
}

export type ToWrapper =
  /** `page` numbers the pages of one play. */
  | { type: 'open'; page: number; scoId: number; address: string; title: string }
  | { type: 'leave' }
  | { type: 'saving'; hasFailed: boolean }

export interface Call {
  name: ApiFunction
  args: [string, string]
}

/** The package shares the wrapper's origin, so it can forge any of these. */
export type FromWrapper =
  | { type: 'ready' }
  /** In place of "ready": the browser has refused the service worker. */
  | { type: 'refused' }
  | ({ type: 'call'; page: number } & Call)
  /** `calls` are the page's last ones, which were not reported one by one. */
  | { type: 'left'; page: number; calls: Call[] }
  /** Comes with a port for the answer: a Blob, or nothing. */
  | { type: 'file'; path: string }
