/**
 * The application's first message to a wrapper page, which brings the port for all others. The service
 * worker may still serve the previous version's wrapper page, which has to understand it, too.
 */
export interface Greeting {
  /** Whether the package's files have to come through a service worker. */
  needsWorker: boolean
  /** By path: the files that a page may read with synchronous requests, which bypass the service worker. */
  files?: Map<string, Blob>
  /** What `folder.html` shows. Absent when it is only to install its service worker. */
  page?: ShownPage
}

export interface ShownPage {
  address: string
  title: string
}

/** The package shares the wrapper's origin, so it can forge any of these. */
export type WrapperMessage =
  | { type: 'ready' }
  /** In place of "ready": the browser has refused the service worker. */
  | { type: 'refused' }
  /** Comes with a port for the answer: a Blob, or nothing. */
  | { type: 'file'; path: string }
