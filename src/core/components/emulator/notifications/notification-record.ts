import {
  qxCoreSecondsDay,
  qxCoreSecondsHour,
  qxCoreSecondsMinute,
  qxCoreSecondsYear,
} from '@/core/constants'

/** The normalised form, used in the database and in events. */
export interface NotificationRecord {
  text: string
  title: string
  /** Absent when the notification is to be silent. */
  sound?: string
  badge: number
  id: number
  /** The caller's data as JSON text. */
  data?: string | null
  /** The repeat interval: a unit such as "week", or a number of minutes. */
  every: string | number | null
  /** Seconds since the epoch. */
  at: number
}

/** Default values; without a time a notification is due at once. */
export const notificationDefaults = {
  text: '',
  title: '',
  sound: '',
  badge: 0,
  id: 0,
  data: null as string | null,
  every: null as string | number | null,
  at: null as number | null,
}

export type NotificationDefaults = typeof notificationDefaults

/** A notification as callers pass it. Some fields have aliases, of which the first that is given counts. */
export interface GivenNotification {
  id?: number | string
  title?: string
  text?: string
  message?: string
  /** A date, or milliseconds. */
  at?: Date | number
  firstAt?: Date | number
  date?: Date | number
  /** A record, or its JSON text. */
  data?: object | string | null
  json?: object | string | null
  sound?: string | null
  badge?: number | string
  every?: string | number | null
}

const aliases = ['firstAt', 'date', 'message', 'json']

/** Normalises a notification. `warn` is called for unknown fields and invalid values. */
export function toRecord(
  notification: GivenNotification,
  defaults: NotificationDefaults,
  now: number,
  warn: (message: string) => void,
): NotificationRecord {
  const given = notification as Partial<Record<string, unknown>>
  const first = (...names: string[]) =>
    given[names.find((name) => Object.hasOwn(given, name)) ?? '']
  const number = (name: 'id' | 'badge') => {
    const value = Number(given[name] ?? defaults[name])
    if (!Number.isNaN(value)) return value
    warn(`The ${name} of a notification is not a number: ${given[name]}`)
    return defaults[name]
  }
  for (const name of Object.keys(given)) {
    if (!(name in defaults) && !aliases.includes(name)) {
      warn(`Notifications have no field '${name}' on this system.`)
    }
  }
  const sound = 'sound' in given ? given.sound : defaults.sound
  const data = first('data', 'json') ?? defaults.data
  return {
    text: String(first('text', 'message') ?? defaults.text),
    title: String(given.title ?? defaults.title),
    ...(typeof sound === 'string' && { sound }),
    badge: number('badge'),
    id: number('id'),
    data: typeof data === 'string' || data === null ? data : JSON.stringify(data),
    every: (given.every ?? defaults.every) as NotificationRecord['every'],
    at: Math.round(Number(first('at', 'firstAt', 'date') ?? now) / 1000),
  }
}

const repeatSeconds: Record<string, number> = {
  second: 1,
  minute: qxCoreSecondsMinute,
  hour: qxCoreSecondsHour,
  day: qxCoreSecondsDay,
  week: 7 * qxCoreSecondsDay,
  month: 31 * qxCoreSecondsDay,
  quarter: 2190 * qxCoreSecondsHour,
  year: qxCoreSecondsYear,
}

/** The repeat interval in milliseconds; 0 for none. */
export function repeatInterval(every: NotificationRecord['every']): number {
  const unit = String(every ?? '').toLowerCase()
  const seconds = repeatSeconds[unit] ?? (parseInt(unit, 10) || 0) * qxCoreSecondsMinute
  return seconds * 1000
}
