import dayjs from 'dayjs'
import duration from 'dayjs/plugin/duration'
import localizedFormat from 'dayjs/plugin/localizedFormat'
import relativeTime from 'dayjs/plugin/relativeTime'
import { ignore } from '@/kernel/log'
import { Latest } from '@/kernel/latest'
import { readDateNames, readRelativeTime } from './date-names'
import { toTag } from './language-tags'

dayjs.extend(duration)
dayjs.extend(localizedFormat)
// Changes to the next unit only when that is full: 50 minutes are not "an hour".
dayjs.extend(relativeTime, {
  thresholds: [
    { l: 's', r: 59, d: 'second' },
    { l: 'm', r: 1 },
    { l: 'mm', r: 59, d: 'minute' },
    { l: 'h', r: 1 },
    { l: 'hh', r: 23, d: 'hour' },
    { l: 'd', r: 1 },
    { l: 'dd', r: 30, d: 'day' },
    { l: 'M', r: 1 },
    { l: 'MM', r: 11, d: 'month' },
    { l: 'y', r: 1 },
    { l: 'yy', d: 'year' },
  ],
})

const locales = import.meta.glob<{ default: (typeof dayjs.Ls)[string] }>(
  // English is built in.
  ['../../../node_modules/dayjs/esm/locale/*.js', '!**/en.js'],
)

/** Languages whose Day.js locale is named differently than their tag. */
const otherNames: Record<string, string> = { 'sr-Cyrl': 'sr-cyrl', 'sr-Latn': 'sr' }

/** Languages in which Day.js's names would be wrong inside a date. */
const misnamed = ['ca', 'cs', 'el', 'ro', 'sr-Cyrl', 'sr-Latn']

/** Languages with more plurals than Day.js knows. */
const miscounted = ['ar', 'lt', 'ro']

const latestChange = new Latest()

/** Sets the global Day.js locale, falling back to English. */
export async function changeDateLanguage(language: string): Promise<void> {
  const isLatest = latestChange.begin()
  const tag = toTag(language)
  const file = `/${otherNames[tag] ?? tag}.js`
  const load = Object.entries(locales).find(([path]) => path.endsWith(file))?.[1]
  const locale = await load?.().catch(ignore('load the date locale'))
  if (!isLatest()) return
  const names = misnamed.includes(tag) && readDateNames(tag)
  const counts = miscounted.includes(tag) && { relativeTime: readRelativeTime(tag) }
  dayjs.locale(locale ? { ...locale.default, ...names, ...counts } : 'en')
}

export { dayjs }
