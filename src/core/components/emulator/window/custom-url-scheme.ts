import type { Services } from '@/kernel/services'

/** Forwards the custom-scheme URLs that launch the program. Not logged, as they may carry login tokens. */
export class EmulatorCustomURLScheme {
  constructor(private readonly qx: Services) {}

  async load(): Promise<void> {
    this.qx.$qxHost.on('qxAppLaunched', (url) => {
      this.qx.$qxLog.debug('App launched by URL.')
      this.qx.$qxURLDelegate.notify(url)
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorCustomURLScheme: EmulatorCustomURLScheme
  }
}
