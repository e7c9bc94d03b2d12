import type { Services } from '@/kernel/services'
import type { InAppWindow } from '@/core/util-service/in-app-window'
import type { InAppBrowserOptions } from '@/core/util-service/opening'
import { BrowserWindow } from './browser-window'
import { DesktopWindow } from './desktop-window'

/** Opens web pages in a secondary window on the desktop, or in a popup in a plain browser. */
export class EmulatorInAppBrowser {
  constructor(private readonly qx: Services) {}

  /** Each call opens a window of its own. */
  open(url: string, options?: InAppBrowserOptions): InAppWindow {
    return this.qx.$qxApp.isDesktop()
      ? new DesktopWindow(this.qx, url, options)
      : new BrowserWindow(this.qx, url)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorInAppBrowser: EmulatorInAppBrowser
  }
}
