/*
 * Checks the display filters against a fixed clock and the English texts of a newly booted
 * application. Most tests call the filters directly with `qx`; one mounts a component, because
 * only `useFilters` makes a text follow a change of language. Tests that switch the language put
 * English back at their end.
 */
import { defineComponent, h } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import * as filters from './filters'

let qx: Services
beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
  // Months count from zero: this is Saturday, 26 December 2026, at three in the afternoon, local
  // time.
  vi.useFakeTimers({ now: new Date(2026, 11, 26, 15, 0) })
})
afterEach(() => vi.useRealTimers())

/**
 * Takes local time, as the filters do, so the expected texts hold in any time zone. The month
 * counts from zero here too.
 */
const seconds = (...date: [number, number, number, number, number]) =>
  new Date(...date).getTime() / 1000

test('dates follow the patterns of the language', () => {
  const time = new Date(2026, 2, 5, 14, 7).getTime()
  const formats = ['dfmediumdate', 'dftimedate', 'dfdaymonthyear', 'dffulldate', 'dfdayweekmonth']
  expect(formats.map((format) => filters.qxFormatDate(qx, time, format as 'dftimedate'))).toEqual([
    'March 5, 2026 2:07 PM',
    '2:07 PM',
    '03-05-2026',
    'Thursday, 5 March 2026 2:07 PM',
    'Thu, 5 Mar',
  ])
})

test('list rows name the time of today, a recent weekday, or the date', () => {
  // The second and third times are the edges of the weekday range: the last minute of yesterday,
  // and midnight six days before today. One minute earlier the date is shown, as it is for
  // tomorrow, which is not before today.
  const times = [
    seconds(2026, 11, 26, 0, 5),
    seconds(2026, 11, 25, 23, 59),
    seconds(2026, 11, 20, 0, 0),
    seconds(2026, 11, 19, 23, 59),
    seconds(2026, 11, 27, 9, 0),
  ]
  expect(times.map((time) => filters.qxDateDayOrTime(qx, time))).toEqual([
    '12:05 AM',
    'Fri',
    'Sun',
    '12/19/2026',
    '12/27/2026',
  ])
})

test('lengths of time are worded or counted', () => {
  expect([600, 3600, 86400].map(filters.qxDuration)).toEqual(['10 minutes', 'an hour', 'a day'])
  // Fractions are dropped, so 65.9 seconds are one minute and five seconds.
  expect([0, 65.9, 36000 + 5].map(filters.qxSecondsToHMS)).toEqual([
    '00:00:00',
    '00:01:05',
    '10:00:05',
  ])
  expect(filters.qxTimeAgo(qx, seconds(2026, 11, 26, 12, 0))).toBe('3 hours ago')
  // Two minutes ahead of the clock is treated as now; otherwise the text would speak of the
  // future.
  expect(filters.qxTimeAgo(qx, seconds(2026, 11, 26, 15, 2))).toBe('a few seconds ago')
})

test('what a screen shows of a length of time follows the language', async () => {
  vi.useRealTimers()
  const host = mountForTest(
    qx,
    defineComponent(() => {
      const { qxDuration } = filters.useFilters()
      return () => h('p', qxDuration(600))
    }),
  )
  expect(host.textContent).toBe('10 minutes')
  await qx.$qxLang.changeCurrentLanguage('es')
  // The 600 seconds have not changed, so only the language can have caused this rendering.
  await vi.waitFor(() => expect(host.textContent).toBe('10 minutos'))
  await qx.$qxLang.changeCurrentLanguage('en')
})

test('labels and lists have the separators of the language', async () => {
  const show = () => [filters.qxLabelled(qx, 'A', 5), filters.qxListed(qx, ['a', 'b'])]
  expect(show()).toEqual(['A: 5', 'a, b'])
  await qx.$qxLang.changeCurrentLanguage('ja')
  // The Japanese colon comes without a space, because the space belongs to the label separator.
  // `qxListed` adds the space of a list itself, after the Arabic comma too.
  expect(show()).toEqual(['A：5', 'a, b'])
  await qx.$qxLang.changeCurrentLanguage('ar')
  expect(show()).toEqual(['A: 5', 'a، b'])
  await qx.$qxLang.changeCurrentLanguage('en')
})

// An "&" that starts no complete entity is escaped, while an existing `&amp;` stays as it is. An
// escaped apostrophe belongs to the address when a letter follows, as in O'Hara, and ends it
// before the comma. Closing punctuation stays outside the link, and tags and existing links come
// back unchanged.
test.each([
  [
    'See https://a.org/x?a=1&copy=2.',
    'See <a href="https://a.org/x?a=1&amp;copy=2">https://a.org/x?a=1&amp;copy=2</a>.',
  ],
  [
    '&lt;https://a.org/?a=1&amp;b=2&gt;',
    '&lt;<a href="https://a.org/?a=1&amp;b=2">https://a.org/?a=1&amp;b=2</a>&gt;',
  ],
  [
    'Open &#039;http://a.org/O&#039;Hara&#039;, “http://b.org” now.',
    'Open &#039;<a href="http://a.org/O&#039;Hara">http://a.org/O&#039;Hara</a>&#039;, “<a href="http://b.org">http://b.org</a>” now.',
  ],
  ['(http://a.org)\nx', '(<a href="http://a.org">http://a.org</a>)\nx'],
  ['<a href="http://a.org">http://a.org</a>', '<a href="http://a.org">http://a.org</a>'],
  ['<img src="http://a.org/b.png">', '<img src="http://a.org/b.png">'],
])('%j gets the links %j', (text, linked) => {
  expect(filters.qxCreateLinks(text)).toBe(linked)
})
