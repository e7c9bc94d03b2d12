import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { NotificationCentre } from '@/core/background/notifications/local-notifications'
import { qxCoreSecondsDay, qxCoreSecondsHour } from '@/core/constants'
import { drawNotificationIcon } from './notification-icon'
import {
  notificationDefaults,
  repeatInterval,
  toRecord,
  type GivenNotification,
  type NotificationDefaults,
  type NotificationRecord,
} from './notification-record'

export const qxCoreDesktopLocalNotificationsStore = 'desktop_local_notifications'

/** Milliseconds after which an overdue notification is of no use any more. */
const maxDelay = 16 * qxCoreSecondsDay * 1000
const maxDelayAtStart = qxCoreSecondsHour * 1000

/** A notification that is scheduled, or was shown and not cancelled. */
interface Entry {
  notification: NotificationRecord
  isTriggered: boolean
  cancelTimer?: () => void
  /** The system's notification, while it is on screen or in the system's list. */
  shown?: Notification
}

/** Events about one notification, and about all of them. */
type OneEvent = 'trigger' | 'click' | 'schedule' | 'update' | 'clear' | 'cancel'
type AllEvent = 'clearall' | 'cancelall'
type Listener<E> = (notification: E extends OneEvent ? NotificationRecord : undefined) => void

type StoredNotification = NotificationRecord & { triggered: boolean }

type Id = number | string

/**
 * The desktop's notification centre: persists notifications, schedules them and shows them through
 * the Notification API.
 */
export class EmulatorLocalNotifications implements NotificationCentre {
  readonly #entries = new Map<number, Entry>()
  readonly #defaults = { ...notificationDefaults }
  readonly #listeners = new Map<string, Listener<never>[]>()
  #icon: string | undefined

  constructor(private readonly qx: Services) {}

  async load(): Promise<void> {
    if (!this.qx.$qxApp.isDesktop()) return
    this.qx.$qxLocalNotifications.useCentre(this)
    const iconDrawn = drawNotificationIcon().then(
      (icon) => (this.#icon = icon),
      ignore('draw the notification icon'),
    )
    const stored = await this.#readStored()
    // Start-up waits for the icon only when a notification may be due at once.
    if (stored.some(({ triggered }) => !triggered)) await iconDrawn
    this.#restore(stored)
  }

  on<E extends OneEvent | AllEvent>(event: E, listener: Listener<E>) {
    this.#listeners.set(event, [...(this.#listeners.get(event) ?? []), listener])
  }

  /** A notification with a known id takes the place of the known one. */
  async schedule(notifications: GivenNotification | GivenNotification[], isUpdate = false) {
    for (const given of [notifications].flat()) {
      const now = this.qx.$qxClock.now()
      const notification = toRecord(given, this.#defaults, now, (text) => this.#log.warn(text))
      this.#add(notification, isUpdate ? 'update' : 'schedule')
    }
  }

  update(notifications: GivenNotification | GivenNotification[]) {
    return this.schedule(notifications, true)
  }

  /** Removes notifications, except repeating ones. */
  async clear(ids: Id | Id[], omitEvent = false) {
    const once = this.#find(ids).filter(({ notification }) => !notification.every)
    this.#remove(once, omitEvent ? undefined : 'clear')
  }

  async clearAll(omitEvent = false) {
    await this.clear([...this.#entries.keys()], omitEvent)
    if (!omitEvent) this.#emit('clearall')
  }

  async cancel(ids: Id | Id[], omitEvent = false) {
    this.#remove(this.#find(ids), omitEvent ? undefined : 'cancel')
  }

  async cancelAll(omitEvent = false) {
    await this.cancel([...this.#entries.keys()], omitEvent)
    if (!omitEvent) this.#emit('cancelall')
  }

  /** Whether a notification is known, also if it was shown already. */
  async isScheduled(id: Id): Promise<boolean> {
    return this.#find(id).length > 0
  }

  async isTriggered(id: Id): Promise<boolean> {
    return this.#find(id).some((entry) => entry.isTriggered)
  }

  async getScheduled(ids: Id | Id[]): Promise<NotificationRecord[]> {
    return this.#find(ids).map(({ notification }) => notification)
  }

  async getTriggered(ids: Id | Id[]): Promise<NotificationRecord[]> {
    const triggered = this.#find(ids).filter((entry) => entry.isTriggered)
    return triggered.map(({ notification }) => notification)
  }

  getAllScheduled(): Promise<NotificationRecord[]> {
    return this.getScheduled([...this.#entries.keys()])
  }

  getAllTriggered(): Promise<NotificationRecord[]> {
    return this.getTriggered([...this.#entries.keys()])
  }

  async getAllIds(): Promise<string[]> {
    return [...this.#entries.keys()].map(String)
  }

  async getTriggeredIds(): Promise<string[]> {
    return (await this.getAllTriggered()).map(({ id }) => String(id))
  }

  // Aliases: a notification that was shown still counts as scheduled.
  isPresent = this.isScheduled
  get = this.getScheduled
  getAll = this.getAllScheduled
  getIds = this.getAllIds
  getScheduledIds = this.getAllIds

  /** The desktop program may always show notifications. */
  async hasPermission(): Promise<boolean> {
    return true
  }
  registerPermission = this.hasPermission

  getDefaults(): NotificationDefaults {
    return this.#defaults
  }

  setDefaults(defaults: Partial<NotificationDefaults>) {
    const known = Object.entries(defaults).filter(([name]) => name in this.#defaults)
    Object.assign(this.#defaults, Object.fromEntries(known))
  }

  async #readStored(): Promise<StoredNotification[]> {
    const database = this.qx.$qxApp.getDB()
    const reading = database.getAll<StoredNotification>(qxCoreDesktopLocalNotificationsStore)
    return (await reading.catch(ignore('read the stored notifications'))) ?? []
  }

  /** Schedules the notifications that were stored when the program ended, except those already shown. */
  #restore(stored: StoredNotification[]) {
    for (const { triggered, ...notification } of stored) {
      if (triggered) this.#entries.set(notification.id, { notification, isTriggered: true })
      else if (this.#timeUntil(notification) > -maxDelayAtStart) {
        this.#add(notification, 'schedule')
      }
    }
  }

  #add(notification: NotificationRecord, event: OneEvent) {
    const entry: Entry = { notification, isTriggered: false }
    const former = this.#entries.get(notification.id)
    // Two tasks may schedule the same reminder, which must not be shown twice.
    if (former?.isTriggered && former.notification.at === notification.at) return
    former?.cancelTimer?.()
    this.#entries.set(notification.id, entry)
    this.#store(entry)
    const wait = this.#timeUntil(notification)
    if (wait <= -maxDelay) return
    entry.cancelTimer = this.qx.$qxClock.after(wait, () => this.#trigger(entry))
    this.#emit(event, notification)
  }

  #trigger(entry: Entry) {
    const { notification } = entry
    entry.shown = this.#show(notification)
    entry.isTriggered = true
    this.#store(entry)
    this.#emit('trigger', notification)
    const interval = repeatInterval(notification.every)
    const isKnown = this.#entries.get(notification.id) === entry
    if (!interval || !isKnown) return
    entry.cancelTimer = this.qx.$qxClock.after(interval, () => this.#trigger(entry))
  }

  #show(notification: NotificationRecord): Notification {
    const { title, text, sound } = notification
    const silent = sound === undefined
    // The tag makes it replace an earlier one of the same id; renotify alerts the user all the same.
    const replacing = { tag: String(notification.id), renotify: true }
    const shown = new Notification(title, { body: text, icon: this.#icon, silent, ...replacing })
    shown.onclick = () => {
      // Chromium leaves a clicked notification on screen.
      shown.close()
      this.#emit('click', notification)
      this.qx.$qxHost.call('focusApp').catch(ignore('focus the window'))
    }
    return shown
  }

  #find(ids: Id | Id[]): Entry[] {
    return [ids].flat().flatMap((id) => this.#entries.get(Number(id)) ?? [])
  }

  #remove(entries: Entry[], event?: OneEvent) {
    for (const { notification, cancelTimer, shown } of entries) {
      cancelTimer?.()
      shown?.close()
      this.#entries.delete(notification.id)
      const database = this.qx.$qxApp.getDB()
      void database
        .remove(qxCoreDesktopLocalNotificationsStore, notification.id)
        .catch(ignore('remove a notification'))
      if (event) this.#emit(event, notification)
    }
  }

  #timeUntil({ at }: NotificationRecord): number {
    return at * 1000 - this.qx.$qxClock.now()
  }

  /** Stores a notification for the next start. Not awaited: all queries are served from memory. */
  #store({ notification, isTriggered }: Entry) {
    const record = { ...notification, triggered: isTriggered }
    this.qx.$qxApp.getDB().insertSync(qxCoreDesktopLocalNotificationsStore, record)
  }

  #emit(event: OneEvent | AllEvent, notification?: NotificationRecord) {
    for (const listener of this.#listeners.get(event) ?? []) listener(notification as never)
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxEmulatorLocalNotifications')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorLocalNotifications: EmulatorLocalNotifications
  }
}
