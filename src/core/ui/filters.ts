import type { Services } from '@/kernel/services'
import { useServices } from '@/kernel/vue'
import { siteTime } from '@/core/sites/time'
import { dayjs } from '@/core/util/dates'

export type DateFormat =
  | 'dfdaymonthyear'
  | 'dfdayweekmonth'
  | 'dffulldate'
  | 'dflastweekdate'
  | 'dfmediumdate'
  | 'dftimedate'

/** Formats a timestamp in milliseconds. */
export function qxFormatDate(qx: Services, time: number, format: DateFormat): string {
  return dayjs(time).format(qx.$qxLang.instant(`qx.core.${format}`))
}

/** Formats a timestamp in seconds as date and time. */
export function qxToLocaleString(seconds: number): string {
  return dayjs.unix(seconds).format('LLL')
}

/** A duration in seconds as words, such as "10 minutes". */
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
  const today = dayjs.unix(siteTime(qx)).startOf('day')
  if (time.isSame(today, 'day')) return qxFormatDate(qx, time.valueOf(), 'dftimedate')
  const isLastWeek = time.isBefore(today) && !time.isBefore(today.subtract(6, 'days'))
  return isLastWeek ? qxFormatDate(qx, time.valueOf(), 'dflastweekdate') : time.format('L')
}

/** The time since a timestamp in seconds, such as "2 days ago". */
export function qxTimeAgo(qx: Services, seconds: number): string {
  const now = siteTime(qx)
  return dayjs.unix(Math.min(seconds, now)).from(dayjs.unix(now))
}

export function qxBytesToSize(qx: Services, bytes: number): string {
  return qx.$qxText.bytesToSize(bytes)
}

/** A label before its value or, without one, before markup: "Roles: Teacher", "Roles: ". */
export function qxLabelled(qx: Services, label: string, value: string | number = ''): string {
  return `${label}${qx.$qxLang.instant('qx.core.labelsep')}${value}`
}

/** A list such as "moss, fern". */
export function qxListed(qx: Services, texts: (string | number)[]): string {
  return texts.join(`${qx.$qxLang.instant('qx.core.listsep')} `)
}

/** A link, a tag, or a URL up to an escaped delimiter and without trailing punctuation. */
const markupOrAddress =
  /<a\b[^]*?<\/a>|<[^>]*>|https?:\/\/(?:(?!&(?:lt|gt|quot|nbsp);|&#0*39;(?![\w/]))[^\s<>"])+(?<![.,;:!?)'’”»])/gi

/** Turns the URLs in an HTML text into links, except those inside tags and existing links. */
export function qxCreateLinks(html: string): string {
  return html.replace(markupOrAddress, (found) => {
    if (found.startsWith('<')) return found
    // The input is HTML already: only an "&" that starts no entity needs escaping.
    const address = found.replace(/&(?!#?\w+;)/g, '&amp;')
    return `<a href="${address}">${address}</a>`
  })
}

/** The display filters for a template. */
export function useFilters() {
  const qx = useServices()
  /** Day.js's locale is not reactive; reading the language makes the template re-render with it. */
  const reactiveToLanguage =
    <Given extends unknown[]>(filter: (...given: Given) => string) =>
    (...given: Given) => {
      void qx.$qxLang.shown
      return filter(...given)
    }
  return {
    qxBytesToSize: (bytes: number) => qxBytesToSize(qx, bytes),
    qxCreateLinks,
    qxDateDayOrTime: (seconds: number) => qxDateDayOrTime(qx, seconds),
    qxDuration: reactiveToLanguage(qxDuration),
    qxFormatDate: (time: number, format: DateFormat) => qxFormatDate(qx, time, format),
    qxLabelled: (label: string, value?: string | number) => qxLabelled(qx, label, value),
    qxPlain: (html?: string | number | null) => qx.$qxText.plain(html),
    qxListed: (texts: (string | number)[]) => qxListed(qx, texts),
    qxSecondsToHMS,
    qxTimeAgo: reactiveToLanguage((seconds: number) => qxTimeAgo(qx, seconds)),
    qxToLocaleString: reactiveToLanguage(qxToLocaleString),
  }
}
