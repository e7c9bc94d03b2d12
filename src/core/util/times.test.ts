/*
 * Checks the wording of time spans, durations and dates in several languages. The services are
 * booted once, because `formatTimeSpan` gets its words from the language service, whereas
 * `formatDuration` uses the language set by `changeDateLanguage`. That language is shared state
 * that outlasts a test, so the English duration cases have to run before the tests that change it.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import configuration from '../../../config.json'
import { changeDateLanguage, dayjs } from './dates'
import { formatDuration, formatTimeSpan, readableTimestamp } from './times'

let qx: Services
beforeAll(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})
afterEach(() => vi.useRealTimers())

const minute = 60
const hour = 3600
const day = 86400
const year = 365 * day

// Just the largest unit and its direct neighbour are shown. For an hour and 5 seconds the
// neighbour is 0 minutes, which is dropped, and the seconds are not moved up in its place.
test.each([
  [0, 'now'],
  [1, '1 sec'],
  [59, '59 secs'],
  [90, '1 min 30 secs'],
  [-90, '1 min 30 secs'],
  [hour, '1 hour'],
  [hour + 5, '1 hour'],
  [day + 2 * hour + 3 * minute, '1 day 2 hours'],
  [year + day + hour, '1 year 1 day'],
])('a span of %i seconds reads "%s"', (seconds, text) => {
  expect(formatTimeSpan(seconds, (key) => qx.$qxLang.instant(key))).toBe(text)
})

// A month here is a twelfth of 365 days, about 30.42 days, so 31 days leave 14 hours. Half a
// minute has no unit large enough and gives an empty text.
test.each([
  [30, 5, ''],
  [day + 2 * hour + 3 * minute, 2, 'a day 2 hours'],
  [31 * day, 5, 'a month 14 hours'],
  [2 * year + 5 * minute, 5, '2 years 5 minutes'],
  [59 * minute, 1, '59 minutes'],
])('a duration of %i seconds in %i parts reads "%s"', (seconds, precision, text) => {
  expect(formatDuration(seconds, precision)).toBe(text)
})

test('durations are localised', async () => {
  await changeDateLanguage('de-du')
  expect(formatDuration(day + 2 * hour)).toBe('ein Tag 2 Stunden')
  // An unknown language falls back to English instead of keeping the German set before.
  await changeDateLanguage('xx')
  expect(formatDuration(day + 2 * hour)).toBe('a day 2 hours')
})

// 14 and 21 take different plural forms in these languages, so a locale with a single form per
// unit would fail.
test.each([
  ['ar', '14 ساعة 21 دقيقة', 'قبل 14 ساعة'],
  ['lt', '14 valandų 21 minutė', 'prieš 14 valandų'],
  ['ro', '14 ore 21 de minute', 'acum 14 ore'],
])('durations have the plurals of %s', async (language, duration, ago) => {
  await changeDateLanguage(language)
  expect(formatDuration(14 * hour + 21 * minute)).toBe(duration)
  expect(dayjs().subtract(14, 'hours').fromNow()).toBe(ago)
})

test('every language of the build writes its own dates', async () => {
  const date = new Date(2026, 2, 5, 14, 7)
  const written: Record<string, string> = {}
  for (const language of Object.keys(configuration.languages)) {
    await changeDateLanguage(language)
    written[language] = dayjs(date).format('LLL')
  }
  const english = 'March 5, 2026 2:07 PM'
  // A language without date texts of its own would fall back to English and show up in this list.
  expect(Object.keys(written).filter((language) => written[language] === english)).toEqual(['en'])
  expect(written).toMatchObject({
    ca: '5 de març de 2026 a les 14:07',
    cs: '5. března 2026 14:07',
    'de-du': '5. März 2026 14:07',
    el: '5 Μαρτίου 2026 2:07 μ.μ.',
    'es-mx': '5 de marzo de 2026 14:07',
    'pt-br': '5 de março de 2026 às 14:07',
    'sr-cr': '5. март 2026. 14:07',
    'sr-lt': '5. mart 2026. 14:07',
    'zh-cn': '2026年3月5日下午2点07分',
  })
})

test('time stamps for file names end with hundredths of a second', () => {
  vi.useFakeTimers({ now: new Date(2024, 2, 5, 14, 7, 9, 420) })
  // 420 ms become the final "42"; the 9 seconds are not part of the stamp.
  expect(readableTimestamp()).toBe('20240305140742')
})
