/**
 * The API that the desktop program's main process offers to the page. Types only; `src/core/host.ts`
 * makes the calls.
 *
 * Paths are absolute or relative to the application's folder, and use "/". A path that leaves that
 * folder, also through a symlink, is refused with "EACCES".
 */
export interface HostOperations {
  /**
   * Opens a read-only copy of a document or media file with its default application. In the file manager,
   * shows a copy of any other file, and a folder itself. Takes a path or a file: URL, and returns whether
   * that worked.
   */
  openItem(path: string): boolean
  /** Deletes the copies that `openItem` made of a folder's files, except those that were changed since. */
  discardCopies(folder: string): void
  showInFolder(path: string): boolean
  /**
   * Opens a URL with the system's default handler, and returns whether that worked. Takes http,
   * https, ftp, mailto, tel, geo, sms, webcal and the custom URL scheme.
   */
  openExternal(url: string): boolean
  /** Closes every window but the main one. */
  closeSecondaryWindows(): void
  /** Like `closeSecondaryWindows`, but also signs the user out of the sites that were shown there. */
  endSessions(): void
  /** Brings the main window to the front, also when it is minimised. */
  focusApp(): void
  /** Sets the badge on the application's icon; returns false where that is unsupported. */
  setBadge(count: number): boolean
  /**
   * 32 random bytes in Base64, generated once per user and kept outside the browser profile. The
   * page encrypts tokens with them.
   */
  secretKey(): string
  /** Seconds since the machine was started, with those for which it slept. */
  uptime(): number

  stat(path: string): HostEntry
  /** A folder's direct children. */
  list(path: string): HostEntry[]
  /** Like `mkdir -p`. An existing folder is an error only with `failIfExists`. */
  createFolder(input: NewItem): HostEntry
  /** Creates an empty file; an existing one keeps its content. */
  createFile(input: NewItem): HostEntry
  /** Replaces the content atomically with the call's `body`. */
  writeFile(input: NewItem): HostEntry
  /** Reads the bytes from `start` up to and without `end` into `body`. */
  readFile(input: { path: string; start?: number; end?: number }): HostEntry & { body: ArrayBuffer }
  /** Deletes a file or an empty folder. */
  remove(path: string): void
  /** Recursive. Symlinks are removed, not followed. */
  removeTree(path: string): void
  /** Copies files and whole folders. Creates missing parent folders and overwrites an existing file. */
  copy(input: { from: string; to: string }): HostEntry
  move(input: { from: string; to: string }): HostEntry
  /** Free disk space in bytes. */
  freeSpace(): number
  /**
   * Extracts a ZIP archive. Fails before anything is written if an entry would leave the folder (zip slip).
   * Progress counts entries.
   */
  unzip(input: { archive: string; folder: string }): void

  /**
   * Sends a request with the call's `body`; resolves for any HTTP status. A POST follows no redirect
   * out of its site.
   */
  http(request: HostRequest): HostAnswer & { body: ArrayBuffer }
  /**
   * Streams a response to a file. A status outside 2xx fails with "HTTP", and a captive portal's
   * page with "CONNECTION"; both leave the file as it was. Progress counts bytes. Like an upload, it ends
   * with "CONNECTION" when no byte has moved for a while.
   */
  download(input: { url: string; path: string; headers?: Record<string, string> }): HostAnswer & {
    entry: HostEntry
  }
  /** Uploads a file as multipart/form-data; resolves for any HTTP status. */
  upload(input: HostUpload): HostAnswer & { text: string; bytesSent: number }

  /**
   * The base URL, ending in "/", at which a folder is served from an origin of its own, isolated
   * from the application and from other folders. It is stable across restarts, but must be requested
   * once per run.
   */
  contentAddress(folder: string): string

  /** Opens a secondary window on an http or https URL. */
  openWindow(input: HostWindow): void
  /** Evaluates a script in a window's page and returns its result as plain data. */
  runScript(input: { id: string; code: string }): unknown
  insertStyle(input: { id: string; code: string }): void
  showWindow(id: string): void
  hideWindow(id: string): void
  closeWindow(id: string): void
}

/** Messages that the main process pushes to the page. */
export interface HostChannels {
  /** A custom-scheme URL that launched the program; it may carry a login token. */
  qxAppLaunched: string
  /** The main window has regained the focus. */
  resume: null
  /** Events of `openWindow`'s windows, including navigations to the custom URL scheme. */
  window: HostWindowEvent
}

/** Constant facts about the machine, available without a call. */
export interface HostFacts {
  /** "linux", "darwin" or "win32". */
  platform: string
  /** Version of the operating system. */
  release: string
  /** The user's language, such as "en-GB"; empty when the system names none. */
  locale: string
  /**
   * The folder of the application's files, with "/" as separator and at the end; empty when it can be made
   * neither in the documents folder nor in the home folder.
   */
  folder: string
}

/** What calls reject with. `code` is the errno name, such as "ENOENT" or "EEXIST". */
export interface HostError {
  /** Also "ABORT", "CONNECTION" (no response) and "HTTP" (an error status). */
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
  /** 0 when unknown. */
  total: number
}

export interface HostRequest {
  method: string
  url: string
  headers?: Record<string, string>
  /** Milliseconds for the whole request. */
  timeout?: number
  /** A longer response fails. */
  maxBytes?: number
  /** Whether a POST may be sent again when its connection closes without a response. */
  isIdempotent?: boolean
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
  /** The file name in the form; by default the file's own. */
  name?: string
  type?: string
}

export interface HostWindow {
  /** Any unused name. */
  id: string
  url: string
  title?: string
  userAgent?: string
  /** Deletes the session cookies of all sites first. */
  clearsSession?: boolean
}

export interface HostWindowEvent {
  id: string
  name: 'loadstart' | 'loadstop' | 'loaderror' | 'exit'
  url: string
}
