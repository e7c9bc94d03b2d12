import type { Services } from '@/kernel/services'

/** Stands in for a phone's push plug-in. Only the icon badge works, and only on the desktop. */
export class EmulatorPushNotifications {
  #badge = 0

  constructor(private readonly qx: Services) {}

  /** Shows a number on the application's icon. Rejects when the system has no badges. */
  async setApplicationIconBadgeNumber(count: number): Promise<void> {
    if (!this.qx.$qxApp.isDesktop()) return notInBrowser('setApplicationIconBadgeNumber')
    if (!(await this.qx.$qxHost.call('setBadge', count))) return Promise.reject()
    this.#badge = count
  }

  async getApplicationIconBadgeNumber(): Promise<number> {
    if (!this.qx.$qxApp.isDesktop()) return notInBrowser('getApplicationIconBadgeNumber')
    return this.#badge
  }

  hasPermission = () => onlyOnPhones('hasPermission')
  unregister = () => onlyOnPhones('Unregister')
  subscribe = () => onlyOnPhones('Suscribe')
  unsubscribe = () => onlyOnPhones('Unsuscribe')
  clearAllNotifications = () => onlyOnPhones('clearAllNotifications')
  finish = () => onlyOnPhones('finish')
}

function notInBrowser(operation: string): Promise<never> {
  return Promise.reject(`${operation} is not supported in browser`)
}

function onlyOnPhones(operation: string): Promise<never> {
  return Promise.reject(`${operation} is only supported in mobile devices`)
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorPushNotifications: EmulatorPushNotifications
  }
}
