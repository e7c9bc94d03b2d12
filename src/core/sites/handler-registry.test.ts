/*
 * Checks when the registry recomputes its list, which answers it accepts and what stays when a
 * site is silent. Each test builds a small menu around a fake sites manager, switches the
 * signed-in site with `use`, and calls `updateHandlers` or triggers events, as switching alone
 * recomputes nothing. `keys` reads the published entries, so most expectations first await an
 * update or poll.
 */
import { expect, test, vi } from 'vitest'
import { boot } from '@/kernel/module'
import { Log } from '@/kernel/log'
import {
  Events,
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventRemoteAddonsLoaded,
  qxCoreEventSiteBack,
} from '@/core/events'
import { Refusal } from '@/core/util/refusal'
import { HandlerRegistry, type Handler } from './handler-registry'

class Menu extends HandlerRegistry<Handler> {
  /**
   * Subclass fields are set after the base constructor has run. The logout listener reads this one
   * only when the event arrives, so it sees true.
   */
  protected override readonly clearsAtLogout = true

  protected override featureName(key: string) {
    return `menu_${key}`
  }
}

/** A menu for a test that decides which site is signed in. */
function makeMenu() {
  let current: { getId(): string; isFeatureDisabled(name: string): boolean } | undefined
  const qx = boot([{ name: 'test', services: { $qxEvents: Events, $qxLog: Log } }], {
    $qxSitesManager: { getCurrentSite: () => current },
  })
  // Changes what `getCurrentSite` returns from now on. Without `disabled` no feature is off, since
  // no name equals undefined; without `id` nobody is signed in.
  const use = (id: string | undefined, disabled?: string) => {
    current = id ? { getId: () => id, isFeatureDisabled: (name) => name === disabled } : undefined
  }
  const menu = new Menu(qx)
  return { menu, use, events: qx.$qxEvents, keys: () => menu.entries.map(({ key }) => key) }
}

test('keeps what the site can use, highest priority first', async () => {
  const { menu, use, keys } = makeMenu()
  const asked = vi.fn()
  menu.register('low', { isEnabled: async () => true }, 1)
  menu.register('high', () => ({}), 900)
  menu.register('off', { isEnabled: asked })
  menu.register('failing', { isEnabled: () => Promise.reject() })
  menu.register('unknown', '$missing.handler')
  expect(menu.register('low', {})).toBe(false)
  use('one', 'menu_off')
  await menu.updateHandlers()
  expect(keys()).toEqual(['high', 'low'])
  // `menu_off` is disabled for this site, and that is tested before the handler's own check, which
  // therefore never runs.
  expect(asked).not.toHaveBeenCalled()
})

test('a fault in the check of a handler is logged as an error', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const { menu, use, keys } = makeMenu()
  const fault = new TypeError('A programming error')
  menu.register('broken', { isEnabled: () => Promise.reject(fault) })
  use('one')
  await menu.updateHandlers()
  expect(keys()).toEqual([])
  expect(logged).toHaveBeenCalledExactlyOnceWith(expect.any(String), fault)
  logged.mockRestore()
})

test('a check without an answer decides nothing, and is repeated once the site is back', async () => {
  const { menu, use, events, keys } = makeMenu()
  const answer = vi.fn<(key: string) => Promise<boolean>>(async () => true)
  for (const key of ['messages', 'plans']) menu.register(key, { isEnabled: () => answer(key) })
  // Lets the registry's own first update pass, while there is no site.
  await menu.updateHandlers()
  use('one')
  // Checks start in registration order, so 'messages' gets the lost connection and stays
  // undecided, while 'plans' gets the refusal, which counts as a no.
  answer.mockRejectedValueOnce('No connection').mockRejectedValueOnce(new Refusal('Switched off'))
  await menu.updateHandlers()
  expect(keys()).toEqual([])

  events.trigger(qxCoreEventSiteBack, 'one')
  await vi.waitFor(() => expect(keys()).toEqual(['messages']))
  // The first two calls come from the full update, the third from the site's return, which asks
  // only the undecided.
  expect(answer.mock.calls.map(([key]) => key)).toEqual(['messages', 'plans', 'messages'])

  // An enabled entry stays while the site cannot be reached, but not for another account.
  answer.mockRejectedValue('No connection')
  await menu.updateHandlers()
  expect(keys()).toEqual(['messages'])
  use('two')
  await menu.updateHandlers()
  expect(keys()).toEqual([])
})

test('follows the site and updates its list in place', async () => {
  const { menu, use, events, keys } = makeMenu()
  const { entries } = menu
  menu.register('grades', {})
  expect(menu.isLoaded).toBe(false)
  use('one')
  events.trigger(qxCoreEventLogin)
  await vi.waitFor(() => expect(menu.isLoaded).toBe(true))
  menu.register('of an add-on', {}, 1)
  events.trigger(qxCoreEventRemoteAddonsLoaded)
  await vi.waitFor(() => expect(keys()).toEqual(['grades', 'of an add-on']))

  use(undefined)
  events.trigger(qxCoreEventLogout, 'one')
  expect([menu.isLoaded, keys()]).toEqual([false, []])
  use('two', 'menu_grades')
  events.trigger(qxCoreEventLogin)
  await vi.waitFor(() => expect(keys()).toEqual(['of an add-on']))
  expect(menu.entries).toBe(entries)
})

test('only the newest update counts, and only for the site it began with', async () => {
  const { menu, use, keys } = makeMenu()
  const answers = Array.from({ length: 3 }, () => Promise.withResolvers<boolean>())
  const isEnabled = vi.fn<() => Promise<boolean>>()
  for (const { promise } of answers) isEnabled.mockReturnValueOnce(promise)
  menu.register('grades', { isEnabled })
  // Lets the registry's own first update pass, while there is no site.
  await menu.updateHandlers()
  use('one')
  // Both updates call `isEnabled` before their first await, so they take answers 0 and 1 in that
  // order. The newer one's no arrives first, and the older one's yes must not overwrite it.
  const updates = [menu.updateHandlers(), menu.updateHandlers()]
  answers[1].resolve(false)
  answers[0].resolve(true)
  await Promise.all(updates)
  expect(keys()).toEqual([])

  const late = menu.updateHandlers()
  use('two')
  answers[2].resolve(true)
  await late
  // `has` looks at the enabled handlers themselves, so a late yes would show here even if it never
  // reached `entries`.
  expect(menu.has('grades')).toBe(false)
})

test('a superseded update resolves with the result of the newer one', async () => {
  const { menu, use, keys } = makeMenu()
  menu.register('grades', {})
  use('one')
  const older = menu.updateHandlers().then(keys)
  // The timer passes true to `resolve`, so this check answers in a later task; `older` can see
  // 'late' only by waiting for the newer update.
  menu.register('late', { isEnabled: () => new Promise((resolve) => setTimeout(resolve, 0, true)) })
  void menu.updateHandlers()
  expect(await older).toEqual(['grades', 'late'])
})

test('a check that waits for the site keeps only its own entry from an empty menu', async () => {
  const { menu, use, keys } = makeMenu()
  const answer = Promise.withResolvers<boolean>()
  menu.register('slow', { isEnabled: () => answer.promise }, 900)
  menu.register('grades', {})
  use('one')
  const update = menu.updateHandlers()
  // While nothing is loaded, an update publishes what it has after `firstCheckTimeout`. 'slow' is
  // still pending then, and goes first by priority once it answers.
  await expect.poll(keys).toEqual(['grades'])
  answer.resolve(true)
  await update
  expect(keys()).toEqual(['slow', 'grades'])
})
