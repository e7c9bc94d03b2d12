import type { Services } from '@/kernel/services'

/** Tells which system the desktop program runs on. All answers are no in a plain browser. */
export class EmulatorHelper {
  constructor(private readonly qx: Services) {}

  isLinux(): boolean {
    return this.#platform.startsWith('linux')
  }

  isMac(): boolean {
    return this.#platform.startsWith('darwin')
  }

  isWindows(): boolean {
    return this.#platform.startsWith('win')
  }

  get #platform(): string {
    return this.qx.$qxHost.facts?.platform ?? ''
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorHelper: EmulatorHelper
  }
}
