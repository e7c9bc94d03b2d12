import type { Services } from '@/kernel/services'

/** The language that the user's system prefers. */
export class EmulatorGlobalization {
  constructor(private readonly qx: Services) {}

  /** A locale such as "en-GB"; the system's, else the browser's. */
  async getPreferredLanguage(): Promise<string> {
    const locale = this.qx.$qxHost.facts?.locale || navigator.language
    if (!locale) throw new Error('Cannot get language')
    return locale
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorGlobalization: EmulatorGlobalization
  }
}
