import type { HostOperations } from '../host-api.ts'

/** The operations of secondary windows, as the page calls them. */
type WindowOperations = Pick<
  HostOperations,
  'openWindow' | 'runScript' | 'insertStyle' | 'showWindow' | 'hideWindow' | 'closeWindow'
>

type Async<T> = {
  [K in keyof T]: T[K] extends (...input: infer I) => infer O ? (...input: I) => Promise<O> : never
}

/** The window system behind the main process. */
export interface Shell extends Async<WindowOperations> {
  /** Brings the main window to the front; opens it again when it was closed. */
  showMainWindow(): Promise<void>
  closeSecondaryWindows(): Promise<void>
  endSessions(): Promise<void>
  close(): Promise<void>
  /** Resolves when the last window is gone. */
  readonly closed: Promise<void>
}
