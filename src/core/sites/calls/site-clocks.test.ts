/*
 * Drives `SiteClocks` under fake timers, with a device clock that starts three hours ahead of the
 * site's noon, so that a result tells which clock it came from. Advancing the timers moves the
 * device's time and `performance.now()` together, while `setSystemTime` moves the device's time
 * alone. A further `SiteClocks` in a test acts as a restart, which knows just the leads in
 * localStorage; so the storage is cleared around the tests.
 */
import { computed } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pageServer, SiteClocks } from './site-clocks'

const url = 'https://school.example'
const [second, minute, hour] = [1000, 60_000, 3_600_000]
const noon = Date.UTC(2026, 4, 4, 12)

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers({ now: noon + 3 * hour })
})
afterEach(() => {
  localStorage.clear()
  vi.useRealTimers()
})

test('a site keeps its time when the device is set right, and a slow answer does not change it', () => {
  const clocks = new SiteClocks()
  clocks.measure(url, noon)
  vi.advanceTimersByTime(20 * second)
  // Naming noon again 20 seconds later gives a lead 20 seconds larger. The smaller one stays, so
  // the clock reads 12:00:20.
  clocks.measure(url, noon)
  expect(clocks.now(url)).toBe(noon + 20 * second)
  vi.setSystemTime(noon)
  expect(clocks.now(url)).toBe(noon + 20 * second)
})

test('a site whose clock is set back is followed once its answers have said so for long', () => {
  const clocks = new SiteClocks()
  const answer = (time: number) => clocks.measure(url, time, performance.now())
  answer(noon)
  vi.advanceTimersByTime(30 * second)
  answer(noon - 4 * minute)
  expect(clocks.now(url)).toBe(noon + 30 * second)
  vi.advanceTimersByTime(3.5 * minute)
  // The first contradiction is now 3.5 minutes old, more than the three required, and this answer
  // is four minutes behind the clock, so the old lead is dropped.
  answer(noon)
  expect(clocks.now(url)).toBe(noon)
})

test('what the device has slept counts, although its steady clock stood still', async () => {
  let slept = 0
  const clocks = new SiteClocks(async () => (performance.now() + slept) / 1000)
  const wake = async (time: number) => {
    vi.setSystemTime(time)
    window.dispatchEvent(new Event('focus'))
    await vi.advanceTimersByTimeAsync(0)
  }
  clocks.measure(url, noon)
  await vi.advanceTimersByTimeAsync(0)
  await wake(noon + 5 * hour)
  expect(clocks.now(url)).toBe(noon)
  slept = hour
  await wake(noon + 6 * hour)
  expect(clocks.now(url)).toBe(noon + hour)

  // After another sleep, an answer of the site may arrive before any event of the browser.
  slept = 2 * hour
  vi.setSystemTime(noon + 7 * hour)
  // The answer moves the clock on by an hour, which triggers the look at the sleep. That hour is
  // taken off the leads from before the jump; off the corrected ones it would count twice and give
  // noon plus three hours.
  clocks.measure(url, noon + 2 * hour)
  await vi.advanceTimersByTimeAsync(0)
  expect(clocks.now(url)).toBe(noon + 2 * hour)
})

test('after a start without a connection, the clock is as wrong as it was', () => {
  new SiteClocks().measure(url, noon)
  vi.advanceTimersByTime(hour)
  expect(new SiteClocks().now(url)).toBe(noon + hour)
  expect(new SiteClocks().now('https://other.example')).toBe(noon + 4 * hour)
})

test("a site that hides its clock goes by that of the page's server, until it names a time", () => {
  const clocks = new SiteClocks()
  clocks.measure(pageServer, noon)
  expect(clocks.now(url)).toBe(noon)
  clocks.measure(url, noon - minute)
  expect(clocks.now(url)).toBe(noon - minute)
  expect(new SiteClocks().now('https://other.example')).toBe(noon)
})

test('a time that the site names in a slow answer leaves a clock alone that may be right', () => {
  const clocks = new SiteClocks()
  const nameSlowly = (named: number) => {
    const asked = performance.now()
    vi.advanceTimersByTime(9 * second)
    clocks.note(url, named, asked)
    return clocks.now(url)
  }
  clocks.measure(pageServer, noon)
  // The clock is eight seconds past the time named. That fits into the nine of the request plus
  // one for rounding, so nothing changes.
  expect(nameSlowly(noon + second)).toBe(noon + 9 * second)
  // The first answer of the page's server was slow, too.
  clocks.measure(pageServer, noon + 13 * second)
  expect(clocks.now(url)).toBe(noon + 13 * second)
  expect(nameSlowly(noon + minute)).toBe(noon + minute)
})

test('what is computed from the time follows with the minutes of the site, and with its answers', () => {
  const clocks = new SiteClocks()
  clocks.measure(url, noon - 5 * second)
  const isOpen = computed(() => clocks.now(url) >= noon)
  expect(isOpen.value).toBe(false)
  // The first read set the timer to the site's next full minute, five seconds away.
  vi.advanceTimersByTime(5 * second)
  expect(isOpen.value).toBe(true)
  const minutes = computed(() => Math.floor((clocks.now(url) - noon) / minute))
  expect(minutes.value).toBe(0)
  clocks.measure(url, noon + 2 * minute)
  expect(minutes.value).toBe(2)
})
