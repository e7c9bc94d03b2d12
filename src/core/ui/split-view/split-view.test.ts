/*
 * Runs the split view in a real application and checks what the user sees, in a wide window with
 * list and item side by side and in a narrow one with one of them at a time. The refs at the top
 * feed the list and are reset before each test; changing one renders the list anew. Every test
 * starts at the list, with the other screen behind it in the history, and then navigates, clicks
 * or resizes. As opening is asynchronous, many checks poll until the page shows the expected
 * labels.
 */
import { defineComponent, h, nextTick, ref, type Component } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { useView } from '@/kernel/navigation/view'
import { modules } from '@/modules'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import QxButton from '../controls/QxButton.vue'
import QxContextMenu from '../menus/QxContextMenu.vue'
import QxContextMenuItem from '../menus/QxContextMenuItem.vue'
import QxPage from '../page/QxPage.vue'
import { useScreenData } from '../page/screen-data'
import QxSplitView from './QxSplitView.vue'
import QxSplitViewLink from './QxSplitViewLink.vue'

let qx: Services
/** The list's rows, and whether it has loaded. */
const names = ref<string[]>([])
/**
 * Goes to `loadWhen`: while it is false, the list opens nothing by itself.
 */
const isRead = ref(true)
const load = ref(1)
const canAdd = ref(false)
const refreshes = ref<Record<string, () => Promise<unknown>>>({})
const hasRefreshEntry = ref(false)
/**
 * The leave guard of the item: it lets go when its promise resolves and refuses when it rejects.
 */
const mayLeave = vi.fn<() => Promise<unknown>>()

const button = (name: string) => h(QxButton, () => name)

/** "Ash: bark" leads to the same item as "Ash". */
const link = (name: string, is?: Component) => {
  const params = { n: name.split(':')[0] }
  // The name is the key, so a renamed row is a new link to the list, even if it leads to the same
  // item. Only links drawn as another component are manual, and those do not open by themselves.
  return h(QxSplitViewLink, { key: name, state: 'test.item', params, is, manual: !!is }, () => name)
}

const list = defineComponent(() => () => {
  const slots = {
    end: () => [
      canAdd.value && link('New', QxButton),
      button('Sort'),
      hasRefreshEntry.value && h(QxContextMenu, () => h(QxContextMenuItem, { refreshes: true })),
    ],
    default: () => names.value.map((name) => link(name)),
  }
  return h(
    QxSplitView,
    { title: 'List', load: load.value, loadWhen: isRead.value, refresh: refreshes.value.list },
    slots,
  )
})

const readItem = vi.fn<() => Promise<unknown>>()
const item = defineComponent(() => {
  const { visit, params } = useView<{ n: string }>()
  useScreenData(readItem)
  visit.hold(mayLeave)
  const slots = {
    end: () => button(`Print ${params.n}`),
    default: () => h('input', { name: 'note', 'aria-label': params.n }),
  }
  return () => h(QxPage, { title: params.n, refresh: refreshes.value.item }, slots)
})

const other = defineComponent(() => () => h(QxPage, { title: 'Other' }))

/** The labels of the matching elements that are visible and not inert. */
function inSight(selector: string): string[] {
  // During a transition the old and the new screen are both in the document; without these filters
  // a title could show up twice, or belong to a screen that is on its way out.
  return [...document.querySelectorAll<HTMLElement>(selector)]
    .filter((element) => !element.closest('[inert], .qx-view-leave-active'))
    .filter((element) => element.checkVisibility({ visibilityProperty: true }))
    .map((element) => element.ariaLabel || element.innerText)
}
const titles = () => inSight('h1.qx-title')
const open = () => inSight('input')
const wide = () => page.viewport(1200, 700)
const narrow = () => page.viewport(400, 700)
const row = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Text typed here lives only in the DOM element, so finding it later proves that the item was not
 * built anew.
 */
const note = () => document.querySelector<HTMLInputElement>('[name=note]')!

beforeEach(async () => {
  names.value = ['Ash', 'Birch', 'Cedar']
  isRead.value = true
  load.value = 1
  canAdd.value = false
  refreshes.value = {}
  hasRefreshEntry.value = false
  mayLeave.mockReset().mockResolvedValue(undefined)
  readItem.mockReset().mockResolvedValue(undefined)
  await wide()
  qx = bootForTest({ modules: modules.filter(({ name }) => name !== 'qx.core.login') })
  const screen = (component: object) => async () => ({ default: component })
  qx.$qxNavigation.states.add(
    { name: 'test', path: '/test' },
    { name: 'test.list', path: '/list', screen: screen(list) },
    { name: 'test.item', path: '/item', screen: screen(item) },
    { name: 'test.other', path: '/other', screen: screen(other) },
  )
  await openApplication(qx, '#/test/other')
  // Going there from the other screen puts that one behind the list, which is where going back
  // leads.
  await qx.$qxNavigation.go('test.list')
})

test('an item opens beside its list, under its name, with its buttons in the one header', async () => {
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  const { $qxNavigation: navigation } = qx
  expect(navigation.current?.name).toBe('test.list.item')
  expect(titles()).toEqual(['List'])
  await vi.waitFor(() =>
    expect(inSight('ion-header button')).toEqual(['Back', 'Print Ash', 'Sort']),
  )

  await row('Cedar').click()
  await vi.waitFor(() => expect(open()).toEqual(['Cedar']))
  expect(inSight('[aria-current=true]')).toEqual(['Cedar'])
  await vi.waitFor(() =>
    expect(inSight('ion-header button')).toEqual(['Back', 'Print Cedar', 'Sort']),
  )
  expect(inSight('h2')).toEqual(['Cedar'])
  expect(inSight('[role=main]')).toHaveLength(1)
  await navigation.back()
  await vi.waitFor(() => expect(titles()).toEqual(['Other']))
  // Once for Ash when Cedar took its place, and once for Cedar on the way back. Choosing another
  // row has added no step to the history, as a single step back led to the other screen.
  expect(mayLeave).toHaveBeenCalledTimes(2)
})

test('an open item stays as it is while the window changes', async () => {
  const { $qxNavigation: navigation } = qx
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  note().value = 'typed'

  await narrow()
  await vi.waitFor(() => expect(titles()).toEqual(['Ash']))
  expect(navigation.current?.name).toBe('test.item')
  await vi.waitFor(() => expect(location.hash).toBe('#/test/item?n=Ash'))
  await wide()
  await vi.waitFor(() => expect(titles()).toEqual(['List']))
  await vi.waitFor(() => expect(location.hash).toBe('#/test/list'))
  await narrow()
  await vi.waitFor(() => expect(titles()).toEqual(['Ash']))
  expect(note().value).toBe('typed')

  await page.getByRole('button', { name: 'Back' }).last().click()
  await vi.waitFor(() => expect(titles()).toEqual(['List']))
  expect(open()).toEqual([])
  // Only the back button has asked the guard; the three resizes did not count as leaving the item.
  expect(mayLeave).toHaveBeenCalledTimes(1)
  await row('Birch').click()
  await vi.waitFor(() => expect(titles()).toEqual(['Birch']))
  history.back()
  await vi.waitFor(() => expect(titles()).toEqual(['List']))
  history.back()
  await vi.waitFor(() => expect(titles()).toEqual(['Other']))
})

test('a window that changed under another screen is right on the way back', async () => {
  const { $qxNavigation: navigation } = qx
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  note().value = 'typed'
  await navigation.go('test.other')
  await narrow()
  await navigation.back()
  await vi.waitFor(() => expect(titles()).toEqual(['Ash']))
  await navigation.go('test.other')
  await wide()
  // Unlike `navigation.back()`, `history.back()` returns nothing to wait for, so a pending
  // navigation has to end first.
  await navigation.settled()
  history.back()
  await vi.waitFor(() => expect(titles()).toEqual(['List']))
  expect([open(), note().value]).toEqual([['Ash'], 'typed'])
  await navigation.settled()
  history.back()
  await vi.waitFor(() => expect(titles()).toEqual(['Other']))
})

test('an item whose leave guard refuses stays open, however the user tries to leave', async () => {
  const { $qxNavigation: navigation } = qx
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  mayLeave.mockRejectedValue(undefined)
  await row('Birch').click()
  expect(await navigation.back()).toBe(false)
  expect(await navigation.go('test.other', {}, { root: true })).toBe(false)
  // The row, the way back and the new root have each asked once. The click on Ash below asks
  // nothing, as that item is already open.
  expect(mayLeave).toHaveBeenCalledTimes(3)
  expect([open(), inSight('[aria-current=true]')]).toEqual([['Ash'], ['Ash']])
  await row('Ash').click()
  expect(mayLeave).toHaveBeenCalledTimes(3)
})

// `SplitList.open` picks the row: 2 takes `links[1]`, 4 exceeds the three rows and takes
// `links[0]`, 0 counts as 1, and -1 would read `links[-2]`, which is undefined, so nothing opens.
// In the last case the New link is manual and left out of the count, so 1 is still Ash.
test.each([
  { position: 2, opened: ['Birch'] },
  { position: 4, opened: ['Ash'] },
  { position: 0, opened: ['Ash'] },
  { position: -1, opened: [] },
  { position: 1, opened: ['Ash'], hasButton: true },
])('position $position opens $opened once the list is read', async (example) => {
  const { position, opened, hasButton = false } = example
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  // A link opened before would win over the position, so the list is left and entered anew, this
  // time without rows.
  await qx.$qxNavigation.back()
  isRead.value = false
  names.value = []
  canAdd.value = hasButton
  await qx.$qxNavigation.go('test.list')
  expect(open()).toEqual([])
  load.value = position
  names.value = ['Ash', 'Birch', 'Cedar']
  isRead.value = true
  await expect.element(row('Cedar')).toBeVisible()
  await qx.$qxNavigation.settled()
  await vi.waitFor(() => expect(open()).toEqual(opened))
})

test('while a chosen item is loading, no other opens by itself', async () => {
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  await qx.$qxNavigation.back()
  isRead.value = false
  await qx.$qxNavigation.go('test.list')
  await vi.waitFor(() => expect(row('Cedar').elements()).toHaveLength(1))
  const loading = Promise.withResolvers<{ default: Component }>()
  vi.spyOn(qx.$qxNavigation.states.get('test.item')!, 'screen').mockReturnValue(loading.promise)
  await row('Cedar').click()
  // The list may open a row by itself from now on, while Cedar's screen is still pending; Ash
  // would show up below if the list ignored the user's choice.
  isRead.value = true
  await nextTick()
  loading.resolve({ default: item })
  await vi.waitFor(() => expect(open()).toEqual(['Cedar']))
})

test('why an item cannot be read is only told to whoever has chosen it', async () => {
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  await qx.$qxNavigation.back()
  const tell = vi.spyOn(qx.$qxUtil, 'showErrorModalDefault').mockReturnValue()
  readItem.mockReset().mockRejectedValue('Hidden')
  await qx.$qxNavigation.go('test.list')
  // This reading belongs to the item that the list opened by itself. The click on the same row
  // reads a second time, and only that failure is told: two readings, one message.
  await vi.waitFor(() => expect(readItem).toHaveBeenCalledTimes(1))
  // The list that was left stays in the document until its animation ends.
  await vi.waitFor(() => expect(row('Ash').elements()).toHaveLength(1))
  await row('Ash').click()
  await vi.waitFor(() => expect(readItem).toHaveBeenCalledTimes(2))
  await vi.waitFor(() => expect(tell).toHaveBeenCalledTimes(1))
  await row('Birch').click()
  await vi.waitFor(() => expect(tell).toHaveBeenCalledTimes(2))
})

test('a reloaded list keeps its selection, and falls back to the first link when that is gone', async () => {
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  await row('Birch').click()
  await vi.waitFor(() => expect(open()).toEqual(['Birch']))
  note().value = 'typed'
  isRead.value = false
  // With the rows gone no link is selected, but the item stays open. The new Birch link is another
  // object than the one opened, and is matched by its state and its `n`, although Alder now comes
  // first.
  names.value = []
  await vi.waitFor(() => expect(inSight('[aria-current=true]')).toEqual([]))
  names.value = ['Alder', 'Birch']
  isRead.value = true
  await vi.waitFor(() => expect(inSight('[aria-current=true]')).toEqual(['Birch']))
  expect(note().value).toBe('typed')

  isRead.value = false
  // Vue batches changes, so without this tick the list would not notice that `isRead` was false in
  // between.
  await nextTick()
  names.value = ['Alder']
  isRead.value = true
  await vi.waitFor(() => expect(open()).toEqual(['Alder']))
})

test('of several links to the open item only one is selected', async () => {
  const logged = vi.spyOn(console, 'error')
  await vi.waitFor(() => expect(inSight('[aria-current=true]')).toEqual(['Ash']))
  names.value = ['Birch', 'Ash: bark', 'Ash: leaf']
  await vi.waitFor(() => expect(inSight('[aria-current=true]')).toEqual(['Ash: bark']))
  // The link for leaf is kept by its key and was there before root, so the order of arrival would
  // select leaf; the order in the page selects root.
  names.value = ['Birch', 'Ash: root', 'Ash: leaf']
  await vi.waitFor(() => expect(inSight('[aria-current=true]')).toEqual(['Ash: root']))
  // Both links lead to Ash, but the link that was opened last is selected itself, even if it is
  // not the first.
  await row('Ash: leaf').click()
  await vi.waitFor(() => expect(inSight('[aria-current=true]')).toEqual(['Ash: leaf']))
  expect(logged).not.toHaveBeenCalled()
})

// The first Enter on a row opens its item and leaves the focus in the list, and the second moves
// it into the pane. The New link is manual, and a single Enter does both.
test.each([
  { name: 'Birch', presses: 2 },
  { name: 'New', presses: 1 },
])('$presses x Enter on "$name" leads into the detail pane', async ({ name, presses }) => {
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  canAdd.value = true
  await expect.element(row(name)).toBeVisible()
  ;(row(name).element() as HTMLElement).focus()
  for (let press = 1; press <= presses; press++) {
    expect(document.activeElement!.textContent).toBe(name)
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(open()).toEqual([name]))
  }
  await vi.waitFor(() => expect(document.activeElement!.textContent).not.toBe(name))
  // The focus has landed just ahead of the field, so one Tab reaches it.
  await userEvent.keyboard('{Tab}')
  expect(document.activeElement).toBe(note())
})

test('one button refreshes both panes, except one whose menu has its own entry', async () => {
  const button = page.getByRole('button', { name: 'Refresh' })
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  const [ofList, ofItem] = [vi.fn(async () => {}), vi.fn(async () => {})]
  refreshes.value = { list: ofList, item: ofItem }
  await button.click()
  hasRefreshEntry.value = true
  await button.click()
  // The first click has called both. Once its menu has an entry of its own, the list is left out
  // of the second click, which only the item counts: 1 and 2.
  expect([ofList.mock.calls.length, ofItem.mock.calls.length]).toEqual([1, 2])
  refreshes.value = { list: ofList }
  await expect.element(button).not.toBeInTheDocument()
})

test('in a narrow window, going back from an item returns the focus to its row', async () => {
  await vi.waitFor(() => expect(open()).toEqual(['Ash']))
  await narrow()
  await vi.waitFor(() => expect(titles()).toEqual(['Ash']))
  await qx.$qxNavigation.back()
  await vi.waitFor(() => expect(titles()).toEqual(['List']))
  ;(row('Birch').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(note()).not.toBeNull())
  // The list is still seen while the item slides in, but not in use.
  expect(titles()).toEqual(['Birch'])
  await expect.element(page.getByRole('heading', { name: 'Birch' })).toHaveFocus()
  await userEvent.keyboard('{Tab}{Escape}')
  await vi.waitFor(() => expect(note()).toBeNull())
  await vi.waitFor(() => expect(document.activeElement!.textContent).toBe('Birch'))
})
