import type { Services } from '@/kernel/services'
import { BrowserWindow } from './browser-window'
import { DesktopWindow } from './desktop-window'

export type InAppWindowEvent = 'loadstart' | 'loadstop' | 'loaderror' | 'exit'

export type InAppWindowListener = (event: { url: string }) => void

/** A window that shows a page of the web and has no way into the application. */
export interface InAppWindow {
  addEventListener(event: InAppWindowEvent, listener: InAppWindowListener): void
  removeEventListener(event: InAppWindowEvent, listener: InAppWindowListener): void
  close(): void
}

/** Opens windows for pages of the web: the desktop program's own, else the browser's. */
export class EmulatorInAppBrowser {
  constructor(private readonly qx: Services) {}

  /** Each call opens a window of its own. */
  open(url: string): InAppWindow {
    return this.qx.$qxApp.isDesktop()
      ? new DesktopWindow(this.qx, url)
      : new BrowserWindow(this.qx, url)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorInAppBrowser: EmulatorInAppBrowser
  }
}
