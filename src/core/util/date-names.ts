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
  // This February began on a Sunday, as Day.js's weeks do.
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
