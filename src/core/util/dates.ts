import dayjs from 'dayjs'
import duration from 'dayjs/plugin/duration'
import localizedFormat from 'dayjs/plugin/localizedFormat'
import relativeTime from 'dayjs/plugin/relativeTime'

dayjs.extend(duration)
dayjs.extend(localizedFormat)
// Relative times change to the next unit only when it is full.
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
  '../../../node_modules/dayjs/esm/locale/*.js',
)

/** Languages that the date library knows by another name. */
const otherNames: Record<string, string> = { 'de-du': 'de', 'sr-cr': 'sr-cyrl', 'sr-lt': 'sr' }

let wantedLanguage: string

/** Has all dates written in a language; in English when the date library does not know it. */
export async function changeDateLanguage(language: string): Promise<void> {
  wantedLanguage = language
  const file = `/${otherNames[language] ?? language}.js`
  const load = Object.entries(locales).find(([path]) => path.endsWith(file))?.[1]
  const locale = await load?.().catch(() => undefined)
  if (language === wantedLanguage) dayjs.locale(locale?.default ?? 'en')
}

export { dayjs }
