import type { Services } from '@/kernel/services'

export const qxCoreConfigStore = 'config'
export const qxCoreSettingsSyncOnlyOnWifi = 'qxCoreSyncOnlyOnWifi'
export const qxCoreSettingsRichTextEditor = 'qxCoreSettingsRichTextEditor'
export const qxCoreSettingsNotificationSound = 'qxCoreNotificationSound'

/** Kept in the browser's local storage, as "1" or "0". */
export const qxCoreSettingsReportInBackground = 'qxCoreReportInBackground'

/** The user's settings, kept in the application's database. */
export class Settings {
  constructor(private readonly qx: Services) {}

  /** Rejects with nothing when the setting is absent and no default is given. */
  async get<T>(name: string, fallback?: T): Promise<T> {
    try {
      const setting = await this.qx.$qxApp.getDB().get<{ value: T }>(qxCoreConfigStore, name)
      return setting.value
    } catch {
      return fallback === undefined ? Promise.reject() : fallback
    }
  }

  async set(name: string, value: unknown): Promise<void> {
    await this.qx.$qxApp.getDB().insert(qxCoreConfigStore, { name, value })
  }

  async delete(name: string): Promise<void> {
    await this.qx.$qxApp.getDB().remove(qxCoreConfigStore, name)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxConfig: Settings
  }
}
