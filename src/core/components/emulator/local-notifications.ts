/*
 * Keeps each notification in a map in memory, with a copy in the application's database for the
 * next start. `schedule` turns input into records and passes them to `#add`, which sets a timer;
 * the timer leads to `#trigger`, which shows the notification, marks it and sets the next timer if
 * it repeats. Queries are answered from the map alone. `load` must run first on the desktop, since
 * it registers the centre and restores what was stored.
 */
import type { Services } from '@/kernel/services'
import type { NotificationCentre } from '@/core/background/local-notifications'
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
const longestDelay = 16 * qxCoreSecondsDay * 1000
/**
 * Stricter than the limit above: of the notifications that came due while the program was closed,
 * one 59 minutes late is still taken up, one 61 minutes late is not.
 */
const longestDelayAtStart = qxCoreSecondsHour * 1000

/** A notification that is known: it waits for its time, or was shown and not cancelled. */
interface Entry {
  notification: NotificationRecord
  /**
   * Stays true for a repeating notification after its first showing, even while it waits for the
   * next.
   */
  isTriggered: boolean
  /**
   * Absent if no timer was ever set, as for a notification restored as shown.
   */
  cancelTimer?: () => void
}

/** What happened to one notification, or to all of them. */
type OneEvent = 'trigger' | 'click' | 'schedule' | 'update' | 'clear' | 'cancel'
type AllEvent = 'clearall' | 'cancelall'
/**
 * Events about all notifications pass undefined, as there is no single record to hand over.
 */
type Listener<E> = (notification: E extends OneEvent ? NotificationRecord : undefined) => void

type Id = number | string

/**
 * The notification centre of the desktop program: keeps notifications over restarts, waits for
 * their time and has the system show them.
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
    // Drawn before `#restore`, because a restored notification may be due at once and should have
    // its icon. If drawing fails, notifications appear without one.
    this.#icon = await drawNotificationIcon().catch(() => undefined)
    await this.#restore()
  }

  on<E extends OneEvent | AllEvent>(event: E, listener: Listener<E>) {
    // Builds a new array instead of adding to the old one, so a listener registered during `#tell`
    // is not called in that round.
    this.#listeners.set(event, [...(this.#listeners.get(event) ?? []), listener])
  }

  /** A notification with a known id takes the place of the known one. */
  async schedule(notifications: GivenNotification | GivenNotification[], isUpdate = false) {
    // `flat` lets one notification and a list of them take the same way.
    for (const given of [notifications].flat()) {
      const now = this.qx.$qxClock.now()
      const notification = toRecord(given, this.#defaults, now, (text) => this.#log.warn(text))
      this.#add(notification, isUpdate ? 'update' : 'schedule')
    }
  }

  update(notifications: GivenNotification | GivenNotification[]) {
    // Differs from `schedule` only in the event: an unknown id is added here too.
    return this.schedule(notifications, true)
  }

  /** Removes notifications, but none that comes again and again. */
  async clear(ids: Id | Id[], omitEvent = false) {
    const once = this.#find(ids).filter(({ notification }) => !notification.every)
    this.#remove(once, omitEvent ? undefined : 'clear')
  }

  async clearAll(omitEvent = false) {
    // Listeners hear `clear` for each notification removed, then `clearall` once, even if
    // repeating ones remain or there was nothing to remove.
    await this.clear([...this.#entries.keys()], omitEvent)
    if (!omitEvent) this.#tell('clearall')
  }

  /**
   * Unlike `clear`, this also ends repeating notifications.
   */
  async cancel(ids: Id | Id[], omitEvent = false) {
    this.#remove(this.#find(ids), omitEvent ? undefined : 'cancel')
  }

  async cancelAll(omitEvent = false) {
    await this.cancel([...this.#entries.keys()], omitEvent)
    if (!omitEvent) this.#tell('cancelall')
  }

  /** Also of a notification that was shown already. */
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

  // Whatever was shown is still scheduled, so that these ask the same under other names.
  isPresent = this.isScheduled
  /**
   * These fields hold the same functions without binding them, so they have to be called on the
   * centre itself.
   */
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
    // Hands out the live object, not a copy: a change to it affects whatever is scheduled later.
    return this.#defaults
  }

  setDefaults(defaults: Partial<NotificationDefaults>) {
    // Names that the defaults do not have are dropped silently.
    const known = Object.entries(defaults).filter(([name]) => name in this.#defaults)
    Object.assign(this.#defaults, Object.fromEntries(known))
  }

  /** Takes up what the last run left. What was shown is not shown again. */
  async #restore() {
    const database = this.qx.$qxApp.getDB()
    const stored = await database
      .getAll<NotificationRecord & { triggered: boolean }>(qxCoreDesktopLocalNotificationsStore)
      .catch(() => [])
    for (const { triggered, ...notification } of stored) {
      // Entered directly, because `#add` would mark it as not shown and set a timer for it.
      if (triggered) this.#entries.set(notification.id, { notification, isTriggered: true })
      else if (this.#timeUntil(notification) > -longestDelayAtStart) {
        this.#add(notification, 'schedule')
      }
    }
  }

  #add(notification: NotificationRecord, event: OneEvent) {
    const entry: Entry = { notification, isTriggered: false }
    // The timer of a replaced notification must be stopped, or the old text would still appear at
    // the old time.
    this.#entries.get(notification.id)?.cancelTimer?.()
    this.#entries.set(notification.id, entry)
    this.#store(entry)
    const wait = this.#timeUntil(notification)
    // A notification 16 days or more overdue stays known and stored, but gets no timer and no
    // event. With a smaller delay `wait` is negative here, and the timer is still set.
    if (wait <= -longestDelay) return
    entry.cancelTimer = this.qx.$qxClock.after(wait, () => this.#trigger(entry))
    this.#tell(event, notification)
  }

  #trigger(entry: Entry) {
    const { notification } = entry
    this.#show(notification)
    entry.isTriggered = true
    // Stored before the listeners are told: if one of them cancels the notification, the removal
    // comes after this write and is not undone by it.
    this.#store(entry)
    this.#tell('trigger', notification)
    const interval = repeatInterval(notification.every)
    // A listener may just have cancelled or replaced the notification. Comparing the entry itself,
    // not only its id, notices both, so that no timer is set for an entry that nobody can cancel.
    const isKnown = this.#entries.get(notification.id) === entry
    if (!interval || !isKnown) return
    // The interval counts from this showing, not from the planned time.
    entry.cancelTimer = this.qx.$qxClock.after(interval, () => this.#trigger(entry))
  }

  #show(notification: NotificationRecord) {
    const { title, text, sound } = notification
    // Without a sound in the record, the system is asked to stay quiet.
    const silent = sound === undefined
    const shown = new Notification(title, { body: text, icon: this.#icon, silent })
    shown.onclick = () => {
      this.#tell('click', notification)
      this.qx.$qxHost.call('focusApp').catch(() => {})
    }
  }

  #find(ids: Id | Id[]): Entry[] {
    // Ids may come as text, so `"7"` finds the entry 7. Unknown ids add nothing to the result and
    // raise no error.
    return [ids].flat().flatMap((id) => this.#entries.get(Number(id)) ?? [])
  }

  #remove(entries: Entry[], event?: OneEvent) {
    for (const { notification, cancelTimer } of entries) {
      cancelTimer?.()
      this.#entries.delete(notification.id)
      const database = this.qx.$qxApp.getDB()
      // A failed deletion is ignored: the notification is already gone from the map, which answers
      // the queries.
      void database.remove(qxCoreDesktopLocalNotificationsStore, notification.id).catch(() => {})
      if (event) this.#tell(event, notification)
    }
  }

  #timeUntil({ at }: NotificationRecord): number {
    // `at` is in seconds and the clock in milliseconds: an `at` of 1000 with the clock at 990,000
    // leaves 10,000. The result is negative once the time has passed.
    return at * 1000 - this.qx.$qxClock.now()
  }

  /** Nobody waits for the writes: what is kept in memory answers every question. */
  #store({ notification, isTriggered }: Entry) {
    const record = { ...notification, triggered: isTriggered }
    this.qx.$qxApp.getDB().insertSync(qxCoreDesktopLocalNotificationsStore, record)
  }

  #tell(event: OneEvent | AllEvent, notification?: NotificationRecord) {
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
