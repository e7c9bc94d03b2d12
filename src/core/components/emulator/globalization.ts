import type { Services } from '@/kernel/services'

/** The language that the user's system prefers. */
export class EmulatorGlobalization {
  constructor(private readonly qx: Services) {}

  /** A locale such as "en-GB"; the system's, else the browser's. */
  async getPreferredLanguage(): Promise<string> {
    const locale = (await this.#systemLocale()) || navigator.language
    if (!locale) throw new Error('Cannot get language')
    return locale
  }

  async #systemLocale(): Promise<string> {
    if (!this.qx.$qxApp.isDesktop()) return ''
    return this.qx.$qxHost.call<string>('locale').catch(() => '')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorGlobalization: EmulatorGlobalization
  }
}
