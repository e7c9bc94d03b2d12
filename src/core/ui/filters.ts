import type { Services } from '@/kernel/services'
import { useServices } from '@/kernel/vue'
import { escapeHTML } from '@/core/text/markup'
import { dayjs } from '@/core/util/dates'

export type DateFormat =
  | 'dfdaymonthyear'
  | 'dfdayweekmonth'
  | 'dffulldate'
  | 'dflastweekdate'
  | 'dfmediumdate'
  | 'dftimedate'

/** A time in milliseconds since 1970. */
export function qxFormatDate(qx: Services, time: number, format: DateFormat): string {
  return dayjs(time).format(qx.$qxLang.instant(`qx.core.${format}`))
}

/** A time in seconds since 1970, with date and time of day. */
export function qxToLocaleString(seconds: number): string {
  return dayjs.unix(seconds).format('LLL')
}

/** A length of time in seconds, such as "10 minutes". */
export function qxDuration(seconds: number): string {
  return dayjs.duration(seconds, 'seconds').humanize()
}

/** Seconds as on a clock, such as "01:05:09". */
export function qxSecondsToHMS(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds))
  return [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60]
    .map((part) => String(part).padStart(2, '0'))
    .join(':')
}

/** For list rows: today the time of day, in the last week the weekday, before that the date. */
export function qxDateDayOrTime(qx: Services, seconds: number): string {
  const time = dayjs.unix(seconds)
  const today = dayjs().startOf('day')
  if (time.isSame(today, 'day')) return qxFormatDate(qx, time.valueOf(), 'dftimedate')
  const isLastWeek = time.isBefore(today) && !time.isBefore(today.subtract(6, 'days'))
  return isLastWeek ? qxFormatDate(qx, time.valueOf(), 'dflastweekdate') : time.format('L')
}

/** How long ago a time in seconds since 1970 was. */
export function qxTimeAgo(seconds: number): string {
  // The clock of the site may be ahead.
  return dayjs.unix(Math.min(seconds, Date.now() / 1000)).fromNow()
}

export function qxBytesToSize(qx: Services, bytes: number): string {
  return qx.$qxText.bytesToSize(bytes)
}

/** Makes links of the web addresses in a text, but for those that are part of its markup. */
export function qxCreateLinks(text: string): string {
  return text.replace(/<a\b[^]*?<\/a>|<[^>]*>|https?:\/\/[^\s<>"]*[^\s<>".,;:!?)]/gi, (found) => {
    const address = escapeHTML(found)
    return found.startsWith('<') ? found : `<a href="${address}">${address}</a>`
  })
}

/** The display filters for a template. */
export function useFilters() {
  const qx = useServices()
  /** The date library words these; reading the language has the screen follow it all the same. */
  const following =
    <Given extends unknown[]>(filter: (...given: Given) => string) =>
    (...given: Given) => {
      void qx.$qxLang.shown
      return filter(...given)
    }
  return {
    qxBytesToSize: (bytes: number) => qxBytesToSize(qx, bytes),
    qxCreateLinks,
    qxDateDayOrTime: (seconds: number) => qxDateDayOrTime(qx, seconds),
    qxDuration: following(qxDuration),
    qxFormatDate: (time: number, format: DateFormat) => qxFormatDate(qx, time, format),
    qxSecondsToHMS,
    qxTimeAgo: following(qxTimeAgo),
    qxToLocaleString: following(qxToLocaleString),
  }
}
