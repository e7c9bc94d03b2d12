/*
 * Opens context menus in a real browser and checks which entries they show, in what order, and
 * when they close. `menu` builds a component whose entries come from a getter, so a test changes
 * its reactive state and then waits for the page to follow. The last test works through the shared
 * `headerMenus` map, into which a menu can move its entries.
 */
import { defineComponent, h, reactive } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { Visit } from '@/kernel/navigation/visit'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxContextMenu from './QxContextMenu.vue'
import QxContextMenuItem from './QxContextMenuItem.vue'
import { headerMenus, type ListedEntry, type MenuEntry } from './context-menu'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})

/**
 * `entries` is called inside the render function, so that reactive state read by the getter
 * triggers a new render. The key keeps an item's instance when its neighbours change.
 */
const menu = (entries: () => MenuEntry[], props = {}) =>
  defineComponent(
    () => () =>
      h(QxContextMenu, { title: 'Forum', ...props }, () =>
        entries().map((entry) => h(QxContextMenuItem, { key: entry.content, ...entry })),
      ),
  )
const button = page.getByRole('button', { name: 'Forum' })
const shownEntries = () =>
  [...document.querySelectorAll('.qx-context-menu-item')].map((entry) => entry.textContent)

test('entries are sorted by priority, then by order, and the button shows only with an entry', async () => {
  const state = reactive({ entries: [] as MenuEntry[] })
  mountForTest(
    qx,
    menu(() => state.entries),
  )
  await expect.element(button).not.toBeInTheDocument()
  const action = () => {}
  // The entries of priority 500 keep their order, b before c, and the one without a priority comes
  // last.
  state.entries = [
    { content: 'last', action, iconAction: 'x' },
    { content: 'b', priority: 500, action, iconAction: 'x' },
    { content: 'c', priority: 500, href: 'https://a.org' },
    { content: 'a', priority: 900, action, iconAction: 'x' },
  ]
  await button.click()
  await vi.waitFor(() => expect(shownEntries()).toEqual(['a', 'b', 'c', 'last']))
  await userEvent.keyboard('{Escape}')
  expect(shownEntries()).toEqual([])
})

test('the focus stays on its entry when one above it leaves', async () => {
  const state = reactive({
    entries: ['edit', 'create', 'delete'].map((content) => ({
      content,
      action: () => {},
      iconAction: 'x',
    })),
  })
  mountForTest(
    qx,
    menu(() => state.entries),
  )
  await button.click()
  const create = page.getByRole('button', { name: 'create' }).element() as HTMLElement
  create.focus()
  // Removes "edit", which stands above the focused entry. An element that was built anew would
  // have lost the focus.
  state.entries = state.entries.slice(1)
  await vi.waitFor(() => expect(shownEntries()).toEqual(['create', 'delete']))
  expect(document.activeElement?.textContent).toBe('create')
})

test('an entry can keep the menu open while its action runs, and cannot be chosen meanwhile', async () => {
  const action = vi.fn()
  let fail = () => {}
  const entry = reactive({
    content: 'Synchronise',
    iconAction: 'x',
    closeOnClick: false,
    closeWhenDone: true,
    action() {
      action()
      // A spinner disables the entry, so the second click below must not reach `action`.
      entry.iconAction = 'spinner'
      return new Promise<void>((_, reject) => (fail = () => reject()))
    },
  })
  mountForTest(
    qx,
    menu(() => [entry]),
  )
  await button.click()
  await page.getByRole('button', { name: 'Synchronise' }).click()
  await page.getByRole('button', { name: 'Synchronise' }).click()
  expect(action).toHaveBeenCalledTimes(1)
  // The menu closes after a rejected promise, too, not just after a successful one.
  fail()
  await vi.waitFor(() => expect(shownEntries()).toEqual([]))
})

test('the entries of a right pane join the menu of the header, when there is one', async () => {
  const screen = { name: 'list', path: '/list' }
  const outer = new Visit('outer', screen, {}, {}, false)
  // The menu merges only into a header that is registered under the visit's id, so it still shows
  // its own button at first.
  outer.isSplit.value = true
  const own = () => [{ content: 'own', href: 'https://a.org' }]
  mountForTest(qx, menu(own, { merge: true }), outer)
  await expect.element(button).toBeVisible()
  const header = reactive<ListedEntry[]>([])
  headerMenus.set('outer', header)
  await expect.element(button).not.toBeInTheDocument()
  expect(header.map(({ entry }) => entry.content)).toEqual(['own'])
  // Gives the entries back to their own menu. The map is shared by the whole module, so this also
  // keeps the header from reaching later tests.
  headerMenus.delete('outer')
  await expect.element(button).toBeVisible()
})
