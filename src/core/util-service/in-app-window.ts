export type InAppWindowEvent = 'loadstart' | 'loadstop' | 'loaderror' | 'exit'

export type InAppWindowListener = (event: { url: string }) => void

/** An in-app browser window, isolated from the application. */
export interface InAppWindow {
  addEventListener(event: InAppWindowEvent, listener: InAppWindowListener): void
  removeEventListener(event: InAppWindowEvent, listener: InAppWindowListener): void
  close(): void
}
