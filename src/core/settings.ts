import type { Services } from '@/kernel/services'

export const qxCoreConfigStore = 'config'
export const qxCoreSettingsSyncOnlyOnWifi = 'qxCoreSyncOnlyOnWifi'
export const qxCoreSettingsRichTextEditor = 'qxCoreSettingsRichTextEditor'
export const qxCoreSettingsNotificationSound = 'qxCoreNotificationSound'

/** Stored in localStorage, as "1" or "0". */
export const qxCoreSettingsReportInBackground = 'qxCoreReportInBackground'

/** The user's settings, kept in the application's database. */
export class Settings {
  /** What `getSteady` has answered, by name. */
  readonly #steady = new Map<string, Promise<unknown>>()

  constructor(private readonly qx: Services) {}

  /** The value of a setting. Rejects with undefined when it is absent and there is no fallback. */
  async get<T>(name: string, fallback?: T): Promise<T> {
    try {
      const setting = await this.qx.$qxApp.getDB().get<{ value: T }>(qxCoreConfigStore, name)
      return setting.value
    } catch {
      return fallback === undefined ? Promise.reject() : fallback
    }
  }

  /**
   * Like `get`, but ignores changes by other windows until the next start. For settings that decide how the
   * text of an open form is read.
   */
  getSteady<T>(name: string, fallback: T): Promise<T> {
    const value = (this.#steady.get(name) as Promise<T> | undefined) ?? this.get(name, fallback)
    this.#steady.set(name, value)
    return value
  }

  /** The value of a setting, or undefined when it is absent. Rejects only when it cannot be read. */
  async find<T>(name: string): Promise<T | undefined> {
    return (await this.qx.$qxApp.getDB().find<{ value: T }>(qxCoreConfigStore, name))?.value
  }

  async set(name: string, value: unknown): Promise<void> {
    await this.qx.$qxApp.getDB().insert(qxCoreConfigStore, { name, value })
    this.#steady.delete(name)
  }

  async delete(name: string): Promise<void> {
    await this.qx.$qxApp.getDB().remove(qxCoreConfigStore, name)
    this.#steady.delete(name)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxConfig: Settings
  }
}
