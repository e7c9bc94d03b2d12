/**
 * Everything that the desktop program's main process offers to the application's page. Types only:
 * the page reads them, `src/core/host.ts` carries the calls.
 *
 * Files are named by their full path, or by their path below the application's folder; both use "/".
 * A path that leaves that folder, also over a link, is refused with the code "EACCES".
 */
export interface HostOperations {
  /**
   * Opens a file with the system's program for it, else shows it in its folder. Takes a path or a
   * "file://" address; answers whether either of them worked.
   */
  openItem(path: string): boolean
  showInFolder(path: string): boolean
  /**
   * Opens an address with the system's browser, mail or telephone program. Takes http, https, mailto,
   * tel, geo and the application's own scheme; answers whether the system took it.
   */
  openExternal(url: string): boolean
  /** Closes every window but the main one. */
  closeSecondaryWindows(): void
  /** Brings the main window to the front, also when it is minimised. */
  focusApp(): void
  /** Shows a number on the application's icon; answers whether the system can. */
  setBadge(count: number): boolean
  /**
   * 32 random bytes in Base64, made once for this user of this machine and kept outside the page's own
   * storage. The page encrypts with them what nobody else may read.
   */
  secretKey(): string

  stat(path: string): HostEntry
  /** The files and folders right below a folder. */
  list(path: string): HostEntry[]
  /** Makes the missing folders on the way too. An existing one fails only with `failIfExists`. */
  createFolder(input: NewItem): HostEntry
  /** An empty file; an existing one keeps its content. */
  createFile(input: NewItem): HostEntry
  /** The call's `body` replaces the whole content; a reader never sees half of it. */
  writeFile(input: NewItem): HostEntry
  /** The bytes from `start` up to and without `end`, in `body`. */
  readFile(input: { path: string; start?: number; end?: number }): HostEntry & { body: ArrayBuffer }
  /** A file, or an empty folder. */
  remove(path: string): void
  /** A folder with everything in it. Links go, what they lead to stays. */
  removeTree(path: string): void
  /** Files and whole folders; makes the missing folders on the way, replaces an existing file. */
  copy(input: { from: string; to: string }): HostEntry
  move(input: { from: string; to: string }): HostEntry
  /** Bytes that the user can still store. */
  freeSpace(): number
  /**
   * Takes the entries of a ZIP archive out into a folder. An entry that would leave the folder makes
   * it fail before anything is written. Progress counts entries.
   */
  unzip(input: { archive: string; folder: string }): void

  /** Sends a request with the call's `body` and answers whatever the status is. */
  http(request: HostRequest): HostAnswer & { body: ArrayBuffer }
  /**
   * Writes an answer straight to a file. Every status outside 200 to 299 fails with the code "HTTP"
   * and leaves the file as it was. Progress counts bytes.
   */
  download(input: { url: string; path: string; headers?: Record<string, string> }): HostAnswer & {
    entry: HostEntry
  }
  /** Sends a file as part of a multipart form; answers whatever the status is. */
  upload(input: HostUpload): HostAnswer & { text: string; bytesSent: number }

  /**
   * The address of a folder whose pages may run scripts but reach neither the application nor each
   * other's folders: an origin of its own for every folder, for use in frames. Ends with "/" and stays
   * the same over restarts, but has to be asked for once in each run before it works.
   */
  contentAddress(folder: string): string

  /** Opens a window on a page of the web; `id` is any name that is not in use. */
  openWindow(input: { id: string; url: string; title?: string; userAgent?: string }): void
  /** Runs a script in a window's page and answers what its last expression gives, as plain data. */
  runScript(input: { id: string; code: string }): unknown
  insertStyle(input: { id: string; code: string }): void
  showWindow(id: string): void
  hideWindow(id: string): void
  closeWindow(id: string): void
}

/** What the main process tells the page without being asked. */
export interface HostChannels {
  /** An address of the application's own scheme that was opened; it may carry a login token. */
  qxAppLaunched: string
  /** The user is back in the main window after another window or program. */
  resume: null
  /** What happens in the windows of `openWindow`; also tells of addresses of the own scheme. */
  window: HostWindowEvent
}

/** What never changes while the program runs; there without a call. */
export interface HostFacts {
  /** "linux", "darwin" or "win32". */
  platform: string
  /** Version of the operating system. */
  release: string
  /** The user's language, such as "en-GB"; empty when the system names none. */
  locale: string
  /**
   * The folder of the application's files, with "/" as separator and at the end; empty when the user
   * has neither a documents nor a home folder.
   */
  folder: string
}

/** Rejections of calls. `code` is the system's own name for it, such as "ENOENT" or "EEXIST". */
export interface HostError {
  /** Also "ABORT", "CONNECTION" (no answer came) and "HTTP" (an answer with an error status). */
  code: string
  message: string
  status?: number
  statusText?: string
}

export interface HostEntry {
  name: string
  /** The full path; that of a folder ends with "/". */
  path: string
  kind: 'file' | 'folder'
  /** Bytes. */
  size: number
  /** Milliseconds since 1970. */
  modified: number
}

export interface NewItem {
  path: string
  failIfExists?: boolean
}

export interface HostProgress {
  loaded: number
  /** 0 when nobody knows. */
  total: number
}

export interface HostRequest {
  method: string
  url: string
  headers?: Record<string, string>
  /** Milliseconds. */
  timeout?: number
}

export interface HostAnswer {
  status: number
  statusText: string
  /** Names in lower case. */
  headers: Record<string, string>
}

export interface HostUpload {
  url: string
  path: string
  /** POST when missing. */
  method?: string
  headers?: Record<string, string>
  /** Text fields that go before the file. */
  params?: Record<string, string>
  /** The file's field, "file" when missing. */
  field?: string
  /** The name that the site hears, the file's own when missing. */
  name?: string
  type?: string
}

export interface HostWindowEvent {
  id: string
  name: 'loadstart' | 'loadstop' | 'loaderror' | 'exit'
  url: string
}
