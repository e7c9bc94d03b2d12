/**
 * What Day.js lacks in some languages, from `Intl`: names in lower case, the genitive in which a month
 * stands beside its day, and the words for AM and PM. `tag` is a BCP 47 tag.
 */
export function readDateNames(tag: string) {
  const format = (options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(tag, options)
  const nameMonths = (month: 'long' | 'short') =>
    Array.from({ length: 12 }, (_, index) =>
      format({ day: 'numeric', month })
        .format(new Date(2026, index, 1))
        .replace(/^1\.?\s/, ''),
    )
  // February 2026 begins on a Sunday, as the weeks of Day.js do.
  const nameWeekdays = (weekday: 'long' | 'short') =>
    Array.from({ length: 7 }, (_, index) =>
      format({ weekday }).format(new Date(2026, 1, 1 + index)),
    )
  const clock = format({ hour: 'numeric', hour12: true })
  return {
    months: nameMonths('long'),
    monthsShort: nameMonths('short'),
    weekdays: nameWeekdays('long'),
    weekdaysShort: nameWeekdays('short'),
    meridiem: (hour: number) =>
      clock.formatToParts(new Date(2026, 0, 1, hour)).find(({ type }) => type === 'dayPeriod')!
        .value,
  }
}

/** Day.js's `relativeTime` from `Intl`, which knows the plurals of every language. */
export function readRelativeTime(tag: string): object {
  const write =
    (unit: Intl.RelativeTimeFormatUnit) =>
    (count: number, withoutSuffix: boolean, _: string, isFuture: boolean) =>
      withoutSuffix
        ? new Intl.NumberFormat(tag, { style: 'unit', unit, unitDisplay: 'long' }).format(count)
        : new Intl.RelativeTimeFormat(tag).format(isFuture ? count : -count, unit)
  const [m, h, d, M, y] = (['minute', 'hour', 'day', 'month', 'year'] as const).map(write)
  const s = () => new Intl.RelativeTimeFormat(tag, { numeric: 'auto' }).format(0, 'second')
  return { future: '%s', past: '%s', s, m, mm: m, h, hh: h, d, dd: d, M, MM: M, y, yy: y }
}
