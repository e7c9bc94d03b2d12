import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { changeDateLanguage } from './dates'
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
  await changeDateLanguage('xx')
  expect(formatDuration(day + 2 * hour)).toBe('a day 2 hours')
})

test('time stamps for file names end with hundredths of a second', () => {
  vi.useFakeTimers({ now: new Date(2024, 2, 5, 14, 7, 9, 420) })
  expect(readableTimestamp()).toBe('20240305140742')
})
