/*
 * Checks in the browser how a screen reads its data and how a list loads more. The first two tests
 * mount a small component around `useScreenData` and queue outcomes on a mocked `read`, so that
 * each reading takes the next one; a promise held open by the test decides which reading ends
 * first. Failures are counted on a mocked `showErrorModalDefault`. The last test clicks and
 * scrolls `QxLoadMore` alone, whose action stays pending until the test ends it.
 */
import { defineComponent, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxLoading from './QxLoading.vue'
import QxLoadMore from './QxLoadMore.vue'
import { useScreenData } from './screen-data'

test('a screen keeps what it shows when reading anew fails, and hears only of its latest reading', async () => {
  const qx = bootForTest()
  const tell = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
  const read = vi.fn<() => Promise<string>>().mockResolvedValueOnce('First')
  // Rejects at every refresh. As `refresh` swallows this, the exact list of calls to `tell` below
  // holds only the failure of `read`.
  const invalidate = vi.fn().mockRejectedValue('No such entry')
  let screen!: ReturnType<typeof useScreenData<string>>
  const component = defineComponent(() => {
    screen = useScreenData(read, { invalidate, failure: 'qx.core.error' })
    return () => h('p', [screen.data.value])
  })
  const host = mountForTest(qx, component)
  // The first reading has started during setup but cannot have settled yet, so there is nothing to
  // refresh.
  expect(screen.refresh.value).toBeUndefined()
  await vi.waitFor(() => expect(host.textContent).toBe('First'))

  read.mockRejectedValueOnce('Maintenance')
  await screen.refresh.value!()
  expect(invalidate).toHaveBeenCalledTimes(1)
  expect(tell.mock.calls).toEqual([['Maintenance', 'qx.core.error']])
  expect([host.textContent, screen.isLoading.value]).toEqual(['First', false])

  // Two readings overlap: this slow one is run 3 and the next one run 4. When it fails at last,
  // `load` finds 3 !== 4 and drops the outcome, so neither the text nor the number of messages
  // changes.
  const slow = Promise.withResolvers<string>()
  read.mockReturnValueOnce(slow.promise).mockResolvedValueOnce('Newest')
  const overtaken = screen.load()
  await screen.load()
  slow.reject('Too late')
  await overtaken
  expect(host.textContent).toBe('Newest')
  expect(tell).toHaveBeenCalledTimes(1)
})

test('where nothing could be read the user can try again', async () => {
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

  // Held open so that the loading state can be seen: `retry` sets `isLoaded` back to false until
  // this reading ends.
  const slow = Promise.withResolvers<string>()
  read.mockReturnValueOnce(slow.promise)
  await button.click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Loading')
  slow.resolve('Badges')
  await expect.element(page.getByText('Badges')).toBeVisible()
  expect(tell).toHaveBeenCalledTimes(1)
})

test('a list goes on when the user scrolls to its end, or taps there when it is short', async () => {
  const qx = bootForTest()
  await qx.$qxLang.start()
  let end!: () => void
  const action = vi.fn(() => new Promise<void>((resolve) => (end = resolve)))
  const list = (height: number) => () =>
    h('div', { style: 'height: 300px; overflow: auto' }, [
      h('p', { style: { height: `${height}px` } }),
      h(QxLoadMore, { action }),
    ])

  mountForTest(qx, list(100))
  const button = page.getByRole('button', { name: 'Load more' })
  await button.click()
  await expect.element(page.getByLabelText('Loading')).toBeVisible()
  expect(action).toHaveBeenCalledTimes(1)
  end()
  await expect.element(button).toBeVisible()
  document.body.replaceChildren()

  const host = mountForTest(qx, list(3000))
  // Gives a wrong early load the time to happen; the end lies 3000px down in a box of 300px, so
  // the count stays at 1.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(action).toHaveBeenCalledTimes(1)
  host.firstElementChild!.scrollTop = 3000
  await vi.waitFor(() => expect(action).toHaveBeenCalledTimes(2))
})
