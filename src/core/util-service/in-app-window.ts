export type InAppWindowEvent = 'loadstart' | 'loadstop' | 'loaderror' | 'exit'

export type InAppWindowListener = (event: { url: string }) => void

/** A window that shows a page of the web and has no way into the application. */
export interface InAppWindow {
  addEventListener(event: InAppWindowEvent, listener: InAppWindowListener): void
  removeEventListener(event: InAppWindowEvent, listener: InAppWindowListener): void
  close(): void
}
