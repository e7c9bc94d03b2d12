import { ignore } from '@/kernel/log'
import {
  qxCoreSecondsDay,
  qxCoreSecondsHour,
  qxCoreSecondsMinute,
  qxCoreSecondsYear,
} from '@/core/constants'
import { dayjs } from './dates'

/**
 * Milliseconds by the device's clock, which may be wrong, and be set at any moment: for the age and order of
 * what the device itself has stored. The times of a site are compared with `siteTime`, and durations are
 * measured by `performance.now()`.
 */
export function deviceTime(): number {
  return Date.now()
}

/** Like `deviceTime`, in seconds. */
export function timestamp(): number {
  return Math.round(Date.now() / 1000)
}

/** The local time as 14 digits for file names; the last two are hundredths of the second. */
export function readableTimestamp(): string {
  const now = dayjs()
  const hundredths = Math.floor(now.millisecond() / 10)
  return now.format('YYYYMMDDHHmm') + String(hundredths).padStart(2, '0')
}

const spanUnits = [
  { name: 'year', length: qxCoreSecondsYear },
  { name: 'day', length: qxCoreSecondsDay },
  { name: 'hour', length: qxCoreSecondsHour },
  { name: 'min', length: qxCoreSecondsMinute },
]

/** A span of time in its largest unit and the next smaller one, such as "1 hour 5 mins". */
export function formatTimeSpan(seconds: number, translate: (key: string) => string): string {
  let rest = Math.abs(seconds)
  const parts = spanUnits.map(({ name, length }) => {
    const count = Math.floor(rest / length)
    rest -= count * length
    return { name, count }
  })
  parts.push({ name: 'sec', count: rest })
  const largest = parts.findIndex(({ count }) => count > 0)
  if (largest < 0) return translate('qx.core.now')
  return parts
    .slice(largest, largest + 2)
    .filter(({ count }) => count > 0)
    .map(({ name, count }) => {
      const key = `qx.core.${name}${count === 1 ? '' : 's'}`
      return `${count} ${translate(key)}`
    })
    .join(' ')
}

/** A duration in words, down to minutes, of at most `precision` parts. */
export function formatDuration(seconds: number, precision = 5): string {
  const duration = dayjs.duration(seconds, 'seconds')
  return (['years', 'months', 'days', 'hours', 'minutes'] as const)
    .map((unit) => ({ unit, count: duration[unit]() }))
    .filter(({ count }) => count > 0)
    .slice(0, Math.max(0, precision))
    .map(({ unit, count }) => wording(count, unit))
    .join(' ')
}

/** Counts from January (31 days), so that one month is not rounded down to days. */
function wording(count: number, unit: 'years' | 'months' | 'days' | 'hours' | 'minutes'): string {
  const january = dayjs(new Date(2001, 0, 1))
  return january.add(count, unit).from(january, true)
}

/**
 * Milliseconds by which `performance.now()` is behind a clock that goes on while the machine sleeps: the
 * difference between two results is the sleep in between. `readUptime` reads that clock, in seconds; NaN if
 * it cannot.
 */
export async function readSleep(readUptime: () => Promise<number | undefined>): Promise<number> {
  const uptime = await readUptime().catch(ignore('read the uptime'))
  return (uptime ?? NaN) * 1000 - performance.now()
}
