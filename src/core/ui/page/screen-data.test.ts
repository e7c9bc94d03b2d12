/*
 * Mounts small components around useScreenData, and lists around QxLoadMore, in a real browser,
 * and drives them through mocked functions. The order of the queued mock results decides which
 * load gets which answer. A promise from withResolvers holds one load open, so that another can
 * overtake it or the spinner can be seen. What counts afterwards is the rendered text, the number
 * of calls and whether the user was shown an error.
 */
import { defineComponent, h } from 'vue'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '@/theme/theme.css'
import { qxCoreEventOnline, qxCoreEventSessionRenewed } from '@/core/events'
import { qxCoreEventChanged } from '@/core/sites/changes'
import type { Site } from '@/core/sites/site'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxLoading from './QxLoading.vue'
import QxLoadMore from './QxLoadMore.vue'
import { useScreenData, type ScreenData } from './screen-data'

test('a screen keeps its data when a refresh fails, and only its newest load counts', async () => {
  const qx = bootForTest()
  const tell = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
  const read = vi.fn<() => Promise<string>>().mockResolvedValueOnce('First')
  const invalidate = vi.fn().mockRejectedValue('No such entry')
  // useScreenData calls inject and onUnmounted, so it has to run in the setup of a component; this
  // variable takes its result out to the test.
  let screen!: ScreenData<string>
  const component = defineComponent(() => {
    screen = useScreenData(read, { invalidate, failure: 'qx.core.error' })
    return () => h('p', [screen.data.value])
  })
  const host = mountForTest(qx, component)
  expect(screen.refresh.value).toBeUndefined()
  await vi.waitFor(() => expect(host.textContent).toBe('First'))

  // Both steps of the refresh fail. The rejection of invalidate is ignored, so the read still
  // runs, and its error alone reaches the user.
  read.mockRejectedValueOnce('Maintenance')
  await screen.refresh.value!()
  expect(invalidate).toHaveBeenCalledTimes(1)
  expect(tell.mock.calls).toEqual([['Maintenance', 'qx.core.error']])
  expect([host.textContent, screen.isLoading.value]).toEqual(['First', false])

  // The first of these two loads gets the slow promise, the second gets Newest. When the slow one
  // rejects at last, isCurrent is false for it, so it changes neither the data nor the number of
  // dialogs.
  const slow = Promise.withResolvers<string>()
  read.mockReturnValueOnce(slow.promise).mockResolvedValueOnce('Newest')
  const overtaken = screen.load()
  await screen.load()
  slow.reject('Too late')
  await overtaken
  expect(host.textContent).toBe('Newest')
  expect(tell).toHaveBeenCalledTimes(1)
})

test('a load that begins after a logout tells the next user nothing of its failure', async () => {
  const qx = bootForTest()
  onTestFinished(() => void vi.restoreAllMocks())
  const tell = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
  const current = vi.spyOn(qx.$qxSitesManager, 'getCurrentSite')
  current.mockReturnValue({ getId: () => 'ana', getURL: () => 'https://ana.example' } as Site)
  const read = vi.fn<() => Promise<string>>().mockResolvedValueOnce('Draft')
  let screen!: ScreenData<string>
  const component = defineComponent(() => {
    screen = useScreenData(read)
    return () => h('p', [screen.data.value])
  })
  const host = mountForTest(qx, component)
  await vi.waitFor(() => expect(host.textContent).toBe('Draft'))

  // The load below begins with nobody signed in, so an id taken at its start would still match at
  // its end. Only the id that useScreenData took at setup differs, and that keeps the dialog away.
  current.mockReturnValue(undefined)
  read.mockRejectedValue('Nobody is signed in')
  expect(await screen.load()).toBe(false)
  expect(tell).not.toHaveBeenCalled()
})

test('a screen loads again once after the writes of one action, and says nothing of a failure', async () => {
  const qx = bootForTest()
  const tell = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
  const read = vi.fn<() => Promise<string>>().mockResolvedValueOnce('Draft')
  const component = defineComponent(() => {
    const { data } = useScreenData(read, { shows: ['grades'] })
    return () => h('p', [data.value])
  })
  const host = mountForTest(qx, component)
  await vi.waitFor(() => expect(host.textContent).toBe('Draft'))
  const change = (...subjects: string[]) =>
    qx.$qxEvents.trigger(qxCoreEventChanged, { siteid: qx.$qxSite.getId() as string, subjects })

  read.mockResolvedValueOnce('Graded')
  // The first event names no subject that the screen shows. The third restarts the 100 ms timer of
  // the second, so together they cause one read, which makes two with the opening one.
  change('timeline')
  change('grades', 'completion')
  change('grades')
  await vi.waitFor(() => expect(host.textContent).toBe('Graded'))
  expect(read).toHaveBeenCalledTimes(2)

  read.mockRejectedValueOnce('Maintenance')
  change('grades')
  // Without this wait the next change would restart the timer of the last one. Both would then
  // share one load, which would take the rejection, and Passed would not appear.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(3))
  read.mockResolvedValueOnce('Passed')
  change('grades')
  await vi.waitFor(() => expect(host.textContent).toBe('Passed'))
  expect(tell).not.toHaveBeenCalled()
})

test('a screen is brought up to date after a while, when the user returns to it or still looks at it', async () => {
  const qx = bootForTest()
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const read = vi
    .fn<() => Promise<string>>()
    .mockResolvedValueOnce('Draft')
    .mockResolvedValueOnce('Sent')
    .mockResolvedValue('Graded')
  const component = defineComponent(() => {
    const { data } = useScreenData(read, { shows: ['grades'] })
    return () => h('p', [data.value])
  })
  const host = mountForTest(qx, component)
  await vi.waitFor(() => expect(host.textContent).toBe('Draft'))
  // Far less than the 300000 ms of outdatedAfter have passed since the load, so this event causes
  // no read.
  dispatchEvent(new Event('focus'))
  expect(read).toHaveBeenCalledTimes(1)

  // Bound before the spy replaces Date.now, as a mock that called Date.now itself would recurse
  // without end.
  const now = Date.now.bind(Date)
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 600_000)
  dispatchEvent(new Event('focus'))
  await vi.waitFor(() => expect(host.textContent).toBe('Sent'))
  dispatchEvent(new Event('focus'))
  expect(read).toHaveBeenCalledTimes(2)

  // This offset counts from the real time, not from the earlier mock: 1200000 - 600000 leaves
  // about 600000 ms since the last load, again above 300000.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 1_200_000)
  // Has the site's clock look at the time, as it does each minute.
  document.dispatchEvent(new Event('resume'))
  await vi.waitFor(() => expect(host.textContent).toBe('Graded'))
})

test('a programming error in a load is logged, also when a newer load has overtaken it', async () => {
  const qx = bootForTest()
  const error = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => error.mockRestore())
  const fault = new TypeError('x is undefined')
  const slow = Promise.withResolvers<string>()
  const read = vi.fn<() => Promise<string>>().mockReturnValueOnce(slow.promise)
  read.mockResolvedValue('Newest')
  let screen!: ScreenData<string>
  mountForTest(
    qx,
    defineComponent(() => {
      screen = useScreenData(read)
      return () => h('p')
    }),
  )
  // The opening load holds the slow promise, so this one overtakes it. When the slow one then
  // rejects, its catch block still logs the error, because logFailure comes before the isCurrent
  // check that guards the dialog.
  await screen.load()
  slow.reject(fault)
  await vi.waitFor(() => expect(error).toHaveBeenCalledWith(expect.any(String), fault))
})

test.each(['on request', 'after a new sign-in', 'with a new connection'])(
  'a failed first load is repeated %s',
  async (when) => {
    const qx = bootForTest()
    await qx.$qxLang.start()
    const tell = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
    const read = vi.fn<() => Promise<string>>().mockRejectedValueOnce('Maintenance')
    const component = defineComponent(() => {
      const { data, isLoaded, retry } = useScreenData(read)
      const state = () => ({ hideUntil: isLoaded.value, retry: retry.value })
      return () => h(QxLoading, state(), () => h('p', [data.value]))
    })
    mountForTest(qx, component)
    const button = page.getByRole('button', { name: 'Try again' })
    await expect.element(button).toBeVisible()

    // Holds the second load open, so that the loading status can be seen before Badges arrives.
    // Only the first load fails, hence the single dialog at the end.
    const slow = Promise.withResolvers<string>()
    read.mockReturnValueOnce(slow.promise)
    if (when === 'on request') await button.click()
    else if (when === 'with a new connection') qx.$qxEvents.trigger(qxCoreEventOnline)
    else qx.$qxEvents.trigger(qxCoreEventSessionRenewed, 'site')
    await expect.element(page.getByRole('status')).toHaveTextContent('Loading')
    slow.resolve('Badges')
    await expect.element(page.getByText('Badges')).toBeVisible()
    expect(tell).toHaveBeenCalledTimes(1)
  },
)

test('a reload shows the spinner, and after a failure the old data and the typed input', async () => {
  const qx = bootForTest()
  vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
  const read = vi.fn<() => Promise<string>>().mockResolvedValueOnce('Essay')
  let screen!: ScreenData<string>
  const component = defineComponent(() => {
    screen = useScreenData(read)
    const { data, isLoaded, retry } = screen
    const state = () => ({ hideUntil: isLoaded.value, retry: retry.value, keepContent: true })
    return () => h(QxLoading, state(), () => h('input', { placeholder: data.value }))
  })
  mountForTest(qx, component)
  const field = page.getByPlaceholder('Essay')
  await field.fill('Ponds in winter')

  const slow = Promise.withResolvers<string>()
  read.mockReturnValueOnce(slow.promise)
  const reloaded = screen.reload()
  await expect.element(page.getByRole('status')).toBeVisible()
  await expect.element(field).not.toBeVisible()
  slow.reject('Maintenance')
  expect(await reloaded).toBe(false)
  await expect.element(field).toBeVisible()
  // Nothing binds the value of the input, so the typed text lives in the DOM element alone. It
  // survives only if the content was hidden during the reload and not created anew.
  await expect.element(field).toHaveValue('Ponds in winter')
})

test('the next page loads when the user scrolls to the end, or on a click when the list is short', async () => {
  const qx = bootForTest()
  await qx.$qxLang.start()
  let end!: () => void
  // Each call stays pending until end is called, and end belongs to the newest call.
  const action = vi.fn(() => new Promise<void>((resolve) => (end = resolve)))
  const list = (height: number) => () =>
    h('div', { style: 'height: 300px; overflow: auto' }, [
      h('p', { style: { height: `${height}px` } }),
      h(QxLoadMore, { action }),
    ])

  mountForTest(qx, list(100))
  const button = page.getByRole('button', { name: 'Load more' })
  await button.click()
  await expect.element(button).toHaveAttribute('aria-disabled', 'true')
  // The button is marked with aria-disabled and keeps the focus, so Enter still reaches it; the
  // count shows that a pending action is not started twice.
  await userEvent.keyboard('{Enter}')
  expect(action).toHaveBeenCalledTimes(1)
  end()
  await expect.element(button).not.toHaveAttribute('aria-disabled')
  // The locator is used again below, and would match two buttons if the first list stayed in the
  // body.
  document.body.replaceChildren()

  const host = mountForTest(qx, list(3000))
  const { firstElementChild: scroller } = host
  // Intersection observers report in the order of their creation, so this one reports after the list's.
  const look = () => new Promise((resolve) => new IntersectionObserver(resolve).observe(host))
  // Gives the observer of the list time to report. The end lies below 3000 pixels of content in a
  // box of 300, so the count must still be 1.
  await look()
  expect(action).toHaveBeenCalledTimes(1)
  scroller!.scrollTop = 3000
  await vi.waitFor(() => expect(action).toHaveBeenCalledTimes(2))

  const told = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue(undefined as never)
  action.mockRejectedValue('Offline')
  end()
  // An intersection observer reports a change, not a lasting state, so the end has to leave the
  // view, and be seen to, before scrolling down can trigger the third call.
  scroller!.scrollTop = 0
  await look()
  scroller!.scrollTop = 3000
  await vi.waitFor(() => expect(action).toHaveBeenCalledTimes(3))
  await button.click()
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce())
})
