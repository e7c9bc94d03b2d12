import { isPlatform } from '@ionic/vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreSettingsNotificationSound } from '@/core/settings'
import { NotificationBanner } from './banner'
import { NotificationCodes } from './codes'

export const qxCoreNotificationsTriggeredStore = 'notifications_triggered'

/** A notification as a component hands it over. */
export interface LocalNotification {
  /** The component's own integer id; a notification with the same id replaces it. */
  id: number
  title?: string
  text?: string
  /** When to show the notification; at once, if absent. */
  at?: Date
  data?: Record<string, unknown>
}

/** A notification as it is handed to the operating system. */
export interface NotificationRequest extends LocalNotification {
  /** `null` keeps it silent. */
  sound?: null
}

/** A notification as the operating system reports it. */
export interface SystemNotification {
  id: number
  title: string
  text: string
  /** Seconds since the epoch. */
  at: number
  /** JSON text. */
  data?: string | null
}

/** The data of a notification that was clicked. */
export interface NotificationClick extends Record<string, unknown> {
  component: string
  siteid: string
}

/** Shows notifications at their time, also while the application is in the background. */
export interface NotificationCentre {
  /** Replaces a notification with the same id. */
  schedule(notification: NotificationRequest): Promise<unknown>
  cancel(ids: number | number[]): Promise<unknown>
  cancelAll(): Promise<unknown>
  getAllScheduled(): Promise<SystemNotification[]>
  on(event: 'trigger' | 'click', listener: (notification: SystemNotification) => void): void
}

/** Icon and LED options that only Android takes. */
const androidOptions = {
  icon: 'res://icon',
  smallIcon: 'res://icon',
  led: 'FF9900',
  ledOnTime: 1000,
  ledOffTime: 1000,
}

/** Shows the notifications of components and sites through the operating system's notification centre. */
export class LocalNotifications {
  readonly banner: NotificationBanner
  readonly #codes: NotificationCodes
  readonly #observers = new Map<string, (data: NotificationClick) => void>()
  #centre: NotificationCentre | undefined

  constructor(private readonly qx: Services) {
    this.banner = new NotificationBanner(qx)
    this.#codes = new NotificationCodes(qx)
  }

  /** Connects the notification centre of the mobile shell or the desktop program. */
  useCentre(centre: NotificationCentre) {
    this.#centre = centre
    centre.on(
      'trigger',
      (notification) => void this.trigger(notification).catch(ignore('record a notification')),
    )
    centre.on('click', ({ data }) => {
      if (data) this.notifyClick(JSON.parse(data))
    })
  }

  isAvailable(): boolean {
    return this.qx.$qxApp.isDesktop() || !!this.#centre
  }

  /** Does nothing if the notification was already shown, and its time has not changed since. */
  async schedule(notification: LocalNotification, component: string, siteId: string) {
    const id = await this.#codes.uniqueId(notification.id, component, siteId)
    const data = { ...notification.data, component, siteid: siteId }
    const options = this.qx.$qxApp.isDevice() && isPlatform('android') ? androidOptions : {}
    await this.#schedule({ ...options, ...notification, id, data })
  }

  async cancel(id: number, component: string, siteId: string): Promise<void> {
    await this.#centre?.cancel(await this.#codes.uniqueId(id, component, siteId))
  }

  async cancelAll(): Promise<void> {
    await this.#centre?.cancelAll()
  }

  async cancelSiteNotifications(siteId: string): Promise<void> {
    if (!this.#centre) return
    if (!siteId) return Promise.reject()
    const scheduled = await this.#centre.getAllScheduled()
    const ofSite = scheduled.filter(({ data }) => parse(data).siteid === siteId)
    await this.#centre.cancel(ofSite.map(({ id }) => id))
  }

  /** Schedules everything again, so that a changed sound setting counts. */
  async rescheduleAll(): Promise<void> {
    const scheduled = (await this.#centre?.getAllScheduled()) ?? []
    const again = scheduled.map(({ at, data, ...notification }) =>
      this.#schedule({ ...notification, at: new Date(at * 1000), data: parse(data) }),
    )
    await Promise.all(again)
  }

  /** Whether the notification, by its unique id, was shown at just this time. */
  async isTriggered({ id, at }: Pick<LocalNotification, 'id' | 'at'>): Promise<boolean> {
    const database = this.qx.$qxApp.getDB()
    const shown = await database
      .find<{ at: number }>(qxCoreNotificationsTriggeredStore, id)
      .catch(ignore('look up a shown notification'))
    return !!shown && shown.at * 1000 === at?.getTime()
  }

  async removeTriggered(id: number): Promise<void> {
    await this.qx.$qxApp.getDB().remove(qxCoreNotificationsTriggeredStore, id)
  }

  /** Notes that the system has shown a notification. */
  async trigger(notification: SystemNotification): Promise<void> {
    if (this.qx.$qxApp.isDevice() && isPlatform('ios')) this.banner.show(notification)
    const { id, at } = notification
    await this.qx.$qxApp.getDB().insert(qxCoreNotificationsTriggeredStore, { id, at })
  }

  /** Sets the one observer of clicks on a component's notifications. */
  registerClick(component: string, observer: (data: NotificationClick) => void) {
    this.#log.debug(`Register observer '${component}' for notification click.`)
    this.#observers.set(component, observer)
  }

  notifyClick(data: NotificationClick) {
    this.#observers.get(data.component)?.(data)
  }

  async #schedule(notification: NotificationRequest) {
    if (await this.isTriggered(notification)) return
    const request = { ...notification }
    if (await this.qx.$qxConfig.get(qxCoreSettingsNotificationSound, true)) delete request.sound
    else request.sound = null
    await this.removeTriggered(request.id).catch(ignore('forget a shown notification'))
    if (await this.#isSilent(request)) return
    await this.#centre?.schedule(request)
  }

  /** Whether not to show a notification: after a logout, the next user of the device must not read it. */
  async #isSilent({ data }: NotificationRequest): Promise<boolean> {
    const site = await this.qx.$qxSitesManager
      .getSite(String(data?.siteid))
      .catch(ignore('find the account of a notification'))
    return !site || site.isLoggedOut()
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxLocalNotifications')
  }
}

function parse(data: string | null | undefined): Record<string, unknown> {
  return data ? JSON.parse(data) : {}
}

declare module '@/kernel/services' {
  interface Services {
    $qxLocalNotifications: LocalNotifications
  }
}
