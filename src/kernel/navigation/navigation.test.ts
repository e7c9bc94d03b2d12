/*
 * Drives the router through the page's own history and mounted Vue screens. Before each test an
 * application with the states start, site.a and site.b is mounted and started; afterwards the
 * history queue is drained and the application removed. Screens made by screen() log their life
 * cycle in `events` and store their views in `views`, while shown() reads the visible ones from
 * the DOM. Navigation promises can resolve before the browser history has caught up, so tests wait
 * with settled(), detachHistory() or vi.waitFor before they read the address.
 */
import { createApp, defineComponent, h, nextTick } from 'vue'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { boot } from '../module'
import type { Services } from '../services'
import { provideServices } from '../vue'
import { Navigation } from './navigation'
import ViewStack from './ViewStack.vue'
import { useView, type View } from './view'

let qx: Services
let events: string[]
let views: View<unknown>[]
let unmount: () => void

/**
 * Returns a loader in the form that ViewState.screen expects. The title is fixed during setup, so
 * two visits to one state stay distinguishable: site.b gives "b1" by default and "b2" with n: 2.
 */
function screen(name: string) {
  const component = defineComponent({
    setup() {
      const view = useView<{ n?: number }>()
      views.push(view)
      const title = `${name}${view.params.n ?? ''}`
      view.onEntered(({ back }) => events.push(`${title} entered${back ? ' back' : ''}`))
      view.onLeaving(() => events.push(`${title} leaving`))
      return () => h('input', { class: name, title })
    },
    // Logs the bare name without n, so destroying b1 and b2 yields "b destroyed" twice.
    unmounted: () => events.push(`${name} destroyed`),
  })
  return async () => ({ default: component })
}

/**
 * A layout whose nested ViewStack renders the visits handed to it as a prop. The cast is needed
 * because the prop is declared as a plain Array.
 */
const frame = async () => ({
  default: defineComponent({
    props: { visits: { type: Array, required: true } },
    setup: (props) => () =>
      h('main', h(ViewStack, { visits: props.visits as never, framed: true })),
  }),
})

/**
 * Titles of the inputs that are neither covered (inert) nor still animating out. Both kinds remain
 * in the DOM, so a plain query would count them too.
 */
const shown = () =>
  [...document.querySelectorAll<HTMLInputElement>('input')]
    .filter((input) => !input.closest('[inert], .qx-view-leave-active'))
    .map((input) => input.title)

/**
 * Resolves when popstate fires, which is before the router has finished reacting; callers
 * therefore poll for the outcome. The listener is added first so that the event cannot be missed.
 */
const browserBack = async () => {
  const popped = new Promise((resolve) => addEventListener('popstate', resolve, { once: true }))
  history.back()
  await popped
}

beforeEach(async () => {
  events = []
  views = []
  qx = boot([{ name: 'test', services: { $qxNavigation: Navigation } }])
  // Going from start to site.a enters "site" from outside and clears the stack, while site.a to
  // site.b stays inside it and stacks.
  qx.$qxNavigation.states.add(
    { name: 'start', path: '/start', screen: screen('start') },
    { name: 'site', path: '/site', screen: frame, frame: true, clearsHistory: true },
    { name: 'site.a', path: '/a', screen: screen('a') },
    { name: 'site.b', path: '/b', screen: screen('b'), params: { n: 1 } },
  )
  // start() reads the hash, so this has to come first: an address left by the previous test, such
  // as #/site/a, would be opened instead of the fallback.
  location.hash = ''
  const app = createApp({ render: () => h(ViewStack, { visits: qx.$qxNavigation.visits }) })
  provideServices(app, qx)
  const element = document.body.appendChild(document.createElement('div'))
  app.mount(element)
  unmount = () => {
    app.unmount()
    element.remove()
  }
  await qx.$qxNavigation.start('start')
})

afterEach(async () => {
  // The history belongs to the page, not to the application, so an operation still queued here
  // would change the entries of the next test.
  await qx.$qxNavigation.settled()
  unmount()
})

test('a covered screen keeps its state, and going back destroys the top one', async () => {
  const { $qxNavigation: navigation } = qx
  await navigation.go('site.a')
  expect(shown()).toEqual(['a'])
  expect(events).toContain('a entered')
  document.querySelector<HTMLInputElement>('.a')!.value = 'typed'
  await navigation.go('site.b')
  await navigation.go('site.b', { n: 2, record: { deep: true } })
  expect(shown()).toEqual(['b2'])
  await navigation.settled()
  expect(location.hash).toBe('#/site/b?n=2')
  // Nearest first: b1, whose n is the default 1, then a, which has no n. The address above has no
  // `record`, since objects are left out of it.
  expect(navigation.behind(navigation.current!).map(({ params }) => params.n)).toEqual([
    1,
    undefined,
  ])

  await navigation.back(2)
  expect(shown()).toEqual(['a'])
  expect(document.querySelector<HTMLInputElement>('.a')!.value).toBe('typed')
  // "entered" is emitted after nextTick, when Vue has already unmounted the two dropped screens;
  // hence this order.
  expect(events.slice(-3)).toEqual(['b destroyed', 'b destroyed', 'a entered back'])
  await navigation.settled()
  expect(location.hash).toBe('#/site/a')
})

test('a screen opens another after a wait only while it is on top', async () => {
  const { $qxNavigation: navigation } = qx
  await navigation.go('site.a')
  // The view set up last is that of a. It has to be taken now, before site.b adds its own.
  const { open } = views.at(-1)!
  await navigation.go('site.b')
  expect(await open('site.b', { n: 2 })).toBe(false)
  expect(shown()).toEqual(['b1'])
  await navigation.back()
  expect(await open('site.b', { n: 2 })).toBe(true)
  expect(shown()).toEqual(['b2'])
})

test('entering the signed-in screens clears the stack', async () => {
  const { $qxNavigation: navigation } = qx
  await navigation.go('site.a')
  expect(navigation.visits).toHaveLength(1)
  // The stack holds one screen, and back() refuses when steps (1) reach its length (1).
  expect(await navigation.back()).toBe(false)
  await navigation.go('site.b', {}, { root: true })
  expect(navigation.visits.map(({ name }) => name)).toEqual(['site.b'])
})

test('a screen that is still being loaded does not open once the user has gone back', async () => {
  const { $qxNavigation: navigation } = qx
  const loading = Promise.withResolvers<void>()
  // then() calls the loader that screen() returns, so the component arrives once the test resolves
  // `loading`.
  const load = () => loading.promise.then(screen('slow'))
  navigation.states.add({ name: 'site.slow', path: '/slow', screen: load })
  await navigation.go('site.a')
  await navigation.go('site.b')
  // Not awaited, because it stays pending until the load ends. Going back meanwhile cancels it;
  // otherwise its `replace` would take away a, which is on top by then.
  const opening = navigation.go('site.slow', {}, { replace: true })
  await navigation.back()
  loading.resolve()
  expect(await opening).toBe(false)
  expect(shown()).toEqual(['a'])
})

test('a screen that cannot be loaded changes nothing and emits "failure"', async () => {
  const { $qxNavigation: navigation } = qx
  vi.spyOn(console, 'error').mockReturnValueOnce()
  const load = () => Promise.reject(new TypeError('Failed to fetch'))
  navigation.states.add({ name: 'site.far', path: '/far', screen: load })
  await navigation.go('site.a')
  const failed = vi.fn()
  navigation.on('failure', failed)
  expect(await navigation.go('site.far')).toBe(false)
  expect(failed).toHaveBeenCalledOnce()
  expect(shown()).toEqual(['a'])
})

test("the browser's back button obeys the leave guard", async () => {
  const { $qxNavigation: navigation } = qx
  await navigation.go('site.a')
  await navigation.go('site.b')
  await navigation.settled()
  const ask = vi.fn<() => Promise<void>>().mockRejectedValueOnce(undefined).mockResolvedValue()
  navigation.current!.hold(ask)

  // The browser has already moved to a's entry when the guard refuses, so the router travels back
  // to b's. That traversal's popstate is consumed as its own, which is why `ask` runs twice in
  // total and not more.
  await browserBack()
  await vi.waitFor(() => expect(location.hash).toBe('#/site/b'))
  expect(shown()).toEqual(['b1'])
  await browserBack()
  await vi.waitFor(() => expect(shown()).toEqual(['a']))
  expect(ask).toHaveBeenCalledTimes(2)
})

// The table is built before beforeEach assigns `qx`, so the application's case reads it inside a
// function.
test.each([
  ['the application', () => qx.$qxNavigation.back()],
  ['the browser', browserBack],
])('consent to go back through %s does not apply to a screen opened since', async (_, goBack) => {
  const { $qxNavigation: navigation } = qx
  await navigation.go('site.a')
  await navigation.go('site.b')
  await navigation.settled()
  const answer = Promise.withResolvers<void>()
  const ask = vi.fn(() => answer.promise)
  navigation.current!.hold(ask)
  // Has to be in place before goBack(), whose call then becomes results[0]; the go() below makes a
  // later one.
  const mayLeave = vi.spyOn(navigation, 'mayLeave')
  void goBack()
  await vi.waitFor(() => expect(ask).toHaveBeenCalled())

  // Opening on top leaves no screen, so this passes even while the first question is pending. The
  // stack grows from two to three, which voids the answer to come.
  await navigation.go('site.b', { n: 2 })
  answer.resolve()
  // The navigation awaits the same promise and subscribed first, so it has acted by now.
  await mayLeave.mock.results[0].value
  await nextTick()
  await navigation.settled()
  expect(shown()).toEqual(['b2'])
  expect(location.hash).toBe('#/site/b?n=2')
})

test.each([
  ['the application', () => qx.$qxNavigation.back()],
  ['the browser', browserBack],
])(
  'a form closes itself below a screen opened since, and %s goes back past it',
  async (_, goBack) => {
    const { $qxNavigation: navigation } = qx
    await navigation.go('site.a')
    await navigation.go('site.b')
    const form = navigation.current!
    // Would refuse if asked, so the successful close() below shows that the guard is skipped.
    form.hold(() => Promise.reject())
    await navigation.go('site.b', { n: 2 })
    await navigation.settled()
    expect(await navigation.close(form)).toBe(true)
    expect(shown()).toEqual(['b2'])
    // Closing the form once more, as when a save ends twice, changes nothing.
    expect(await navigation.close(form)).toBe(true)
    expect(shown()).toEqual(['b2'])

    await goBack()
    await vi.waitFor(() => expect(shown()).toEqual(['a']))
    // In the browser's case the step lands on the closed form's entry, #/site/b. The router maps
    // that visit to a, the screen that was below it, and then moves the history on to a's entry.
    await vi.waitFor(() => expect(location.hash).toBe('#/site/a'))
  },
)

test('a "leaving" listener that throws does not block the navigation', async () => {
  const { $qxNavigation: navigation } = qx
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => logged.mockRestore())
  await navigation.go('site.a')
  navigation.current!.on('leaving', () => {
    throw new Error('Broken screen')
  })
  expect(await navigation.go('site.b')).toBe(true)
  expect(events).toContain('b1 entered')
  expect(logged).toHaveBeenLastCalledWith(new Error('Broken screen'))
})

test('navigation works without the Navigation API', async () => {
  // Queued steps read the global `navigation`, so they have to finish before it is stubbed.
  await qx.$qxNavigation.settled()
  vi.stubGlobal('navigation', undefined)
  onTestFinished(() => void vi.unstubAllGlobals())
  history.replaceState(null, '', '#/site/a')
  const navigation = new Navigation()
  // "site" is needed as well: addresses are joined from the ancestors' paths, and without it
  // site.a would be /a, not /site/a.
  navigation.states.add(
    ...['site', 'site.a', 'site.b'].map((name) => qx.$qxNavigation.states.get(name)!),
  )
  await navigation.start('site.a')
  await navigation.go('site.b')
  await navigation.settled()
  expect(location.hash).toBe('#/site/b')
  await navigation.back()
  await navigation.settled()
  expect(location.hash).toBe('#/site/a')
})

test('a detached history finishes what was queued, and then stays where it is', async () => {
  const { $qxNavigation: navigation } = qx
  await navigation.go('site.a')
  await navigation.go('site.b')
  await navigation.go('site.b', { n: 2 })
  await navigation.back(2)
  // back() has only queued its traversal to a; detaching waits for it, and later navigations
  // change the screens alone.
  await navigation.detachHistory()
  expect(location.hash).toBe('#/site/a')

  await navigation.go('start', {}, { root: true })
  await navigation.settled()
  expect(location.hash).toBe('#/site/a')
})

test('the history entries of an iframe do not disturb going back', async () => {
  const { $qxNavigation: navigation } = qx
  await navigation.go('site.a')
  await navigation.go('site.b')
  await navigation.settled()
  const frame = document.createElement('iframe')
  frame.src = URL.createObjectURL(new Blob(['A page'], { type: 'text/html' }))
  const loaded = new Promise((resolve) => (frame.onload = resolve))
  document.body.append(frame)
  await loaded
  // The tab's history is now a, b, page 1, page 2. One step back by count would merely undo page
  // 2, whereas the router travels to a's entry by key.
  for (const page of [1, 2]) frame.contentWindow!.history.pushState(page, '')

  await navigation.back()
  await navigation.settled()
  expect(location.hash).toBe('#/site/a')
  frame.remove()
})

test('guards redirect, also for typed URLs', async () => {
  const { $qxNavigation: navigation } = qx
  // A redirect runs the guards again, so a guard has to let its own destination through, as this
  // one does for start.
  navigation.guard(({ state }) => (state === 'site.b' ? { state: 'start' } : undefined))
  await navigation.go('site.b')
  expect(navigation.current!.name).toBe('start')
  location.hash = '#/site/a?n=7'
  await vi.waitFor(() => expect(navigation.current!.name).toBe('site.a'))
  // Parameters parsed from an address are strings, hence '7' and not 7.
  expect(navigation.current!.params).toEqual({ n: '7' })
})

test('a link from elsewhere cannot open a screen that shows what its address says', async () => {
  const { $qxNavigation: navigation } = qx
  navigation.states.add({
    name: 'site.frame',
    path: '/frame',
    openedBy: 'application',
    screen: screen('frame'),
  })
  await navigation.go('site.a')
  location.hash = '#/site/frame?n=7'
  // An entry made by setting the hash carries no visit in its state, so it does not count as the
  // application's own and the fallback opens.
  await vi.waitFor(() => expect(navigation.current!.name).toBe('start'))

  await navigation.go('site.frame', { n: 8 })
  await navigation.settled()
  // Plays the part of a reload: the current entry still carries the visit written by go(), so the
  // same kind of address is accepted now. settled() above ensures that the entry exists.
  const reloaded = new Navigation()
  reloaded.states.add(
    ...['start', 'site', 'site.frame'].map((name) => navigation.states.get(name)!),
  )
  await reloaded.start('start')
  expect(reloaded.current!.params).toEqual({ n: '8' })
})
