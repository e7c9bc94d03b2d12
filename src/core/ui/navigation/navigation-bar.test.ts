/*
 * Mounts the navigation bar with different neighbours and checks what its buttons call. The
 * buttons for the two sides pass their target to `action`, while Info goes to `expandText`, which
 * is mocked so that nothing opens.
 */
import { h } from 'vue'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxNavigationBar from './QxNavigationBar.vue'

test('the bar leads to the parts on both sides and to the text about the whole', async () => {
  const qx = bootForTest()
  await qx.$qxLang.start()
  const expandText = vi.spyOn(qx.$qxText, 'expandText').mockReturnValue()
  const action = vi.fn()
  const show = (props: object) => mountForTest(qx, () => h(QxNavigationBar, { action, ...props }))

  // Without a neighbour or a text the bar is left out altogether.
  expect(show({}).querySelector('nav')).toBeNull()
  const files = { component: 'qxaPond', componentId: 5 }
  show({ previous: 'reeds', next: 'mud', info: '<p>A pond</p>', ...files })
  for (const name of ['Previous', 'Next', 'Info']) await page.getByRole('button', { name }).click()
  expect(action.mock.calls).toEqual([['reeds'], ['mud']])
  expect(expandText).toHaveBeenCalledWith('Info', '<p>A pond</p>', false, 'qxaPond', 5)
})

test('an Enter key that is held down turns one page', async () => {
  const qx = bootForTest()
  await qx.$qxLang.start()
  const action = vi.fn()
  mountForTest(qx, () => h(QxNavigationBar, { action, next: 'mud' }))
  page.getByRole('button', { name: 'Next' }).element().focus()
  // Sends five keydown events before the key is released, as a held key does. Only the first may
  // turn the page.
  await userEvent.keyboard('{Enter>5/}')
  expect(action).toHaveBeenCalledOnce()
})
