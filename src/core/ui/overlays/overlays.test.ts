/*
 * Drives questions, messages, toasts, the loading cover and guarded screens in a real browser,
 * with the theme's styles loaded. Before each test a new application is started with an extra
 * module, whose screens record their views in `views` so that guards can be attached to them.
 * Overlays are mostly opened through `$qxUtil` and then observed in the page or in
 * `$qxOverlays.popups`. The tests of quick clicks and typing replace `timeStamp` on all events, so
 * that their result does not depend on the speed of the machine.
 */
import { h, nextTick } from 'vue'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import '@/theme/theme.css'
import { core } from '@/core'
import { qxCoreEventLogin } from '@/core/events'
import type { Services } from '@/kernel/services'
import { useView, type View } from '@/kernel/navigation/view'
import { within } from '@/core/util/promises'
import { openApplication } from '@/testing/application'
import { bootForTest } from '@/testing/boot'

let qx: Services
/** The screens that were opened, by their number. */
let views: View<{ n: number }>[]

/**
 * A module with a single state. The tests open it several times with different values of `n`,
 * which gives a stack of screens that differ only in their number.
 */
const screens = {
  name: 'screens',
  configure({ $qxNavigation: navigation }: Services) {
    const setup = () => {
      const view = useView<{ n: number }>()
      // `setup` runs once for each screen that is created, so after `openScreen(1)` the first
      // screen is `views[0]` and the new one `views[1]`.
      views.push(view)
      return () => h('button', `screen ${view.params.n ?? 0}`)
    }
    const screen = async () => ({ default: { setup } })
    navigation.states.add({ name: 'qx_login.init', path: '/test', screen })
  },
}

beforeEach(async () => {
  views = []
  qx = bootForTest({ modules: [...core, screens] })
  await qx.$qxLang.start()
  await openApplication(qx)
})

const dialogs = () => [...document.querySelectorAll('dialog')]
const openScreen = (n: number) => qx.$qxNavigation.go('qx_login.init', { n })
/**
 * The first screen is opened without a number and counts as 0.
 */
const shownScreen = () => qx.$qxNavigation.current?.params.n ?? 0
/**
 * Turns either ending into a value. A rejection is handled from the start and cannot fail the test
 * as an unhandled one, and the first element tells a question that was declined from one that was
 * accepted, since both end with undefined.
 */
const outcome = (promise: Promise<unknown>) =>
  promise.then(
    (value) => ['resolved', value],
    (reason) => ['rejected', reason],
  )

async function browserBack() {
  // A step of the application's own may still be under way.
  await qx.$qxNavigation.settled()
  history.back()
  // `history.back()` only queues the step, so a listener that is added after it still receives the
  // event.
  await new Promise((resolve) => addEventListener('popstate', resolve, { once: true }))
  await qx.$qxNavigation.settled()
}

test('a question is answered by its buttons, by keys, and by nothing that happens behind it', async () => {
  const { $qxUtil: util } = qx
  const agreed = outcome(util.showConfirm(Promise.resolve('Delete it?'), 'Title'))
  await expect.element(page.getByRole('alertdialog', { name: 'Title' })).toBeVisible()
  expect(dialogs()[0].classList.contains('qx-nohead')).toBe(false)
  await userEvent.keyboard('{Enter}')
  expect(await agreed).toEqual(['resolved', undefined])

  const declined = outcome(util.showConfirm('Delete it?'))
  // Without a title the dialog has no head, which its class shows.
  await expect.element(page.getByRole('alertdialog')).toHaveClass('qx-nohead')
  await userEvent.keyboard('{Escape}')
  expect(await declined).toEqual(['rejected', undefined])

  const typed = outcome(util.showPrompt('Which key?'))
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  // Nothing is clicked before the typing, so the field must have the focus as soon as the dialog
  // is open.
  await userEvent.keyboard('a b{Enter}')
  expect(await typed).toEqual(['resolved', 'a b'])

  const untyped = outcome(util.showPrompt('Which key?'))
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await untyped).toEqual(['rejected', undefined])
  expect(dialogs()).toEqual([])
})

test('a field takes keys again after a click has closed the message above it', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  field.focus()
  qx.$qxUtil.showErrorModal('Wrong password')
  // A click moves the focus to the button, which then disappears with its dialog. The typing below
  // arrives only if the field gets the focus back.
  await page.getByRole('button', { name: 'OK' }).click()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await userEvent.keyboard('another')
  expect(field.value).toBe('another')
})

test('the second click of a double click does not answer a question', async () => {
  const { $qxUtil: util } = qx
  const ask = () => util.showConfirm('Delete it?')
  const first = outcome(ask())
  const okButton = page.getByRole('button', { name: 'OK' })
  await expect.element(okButton).toBeVisible()
  const { left, top, width, height } = okButton.element().getBoundingClientRect()
  // The first question serves only to find out where its OK button appears. Escape takes it away
  // again.
  await userEvent.keyboard('{Escape}')
  await first

  const button = document.body.appendChild(document.createElement('button'))
  onTestFinished(() => button.remove())
  const place = { left, top, width, height }
  // Puts the button exactly where OK will be: a `left` of 120 becomes "120px". The second click of
  // the double click then falls on OK.
  for (const [side, length] of Object.entries(place)) button.style.setProperty(side, `${length}px`)
  button.style.position = 'fixed'
  const answered = vi.fn()
  // Both endings call `answered`, so that a refusal by the stray click would be noticed as well.
  button.onclick = () => void ask().then(answered, answered)
  await userEvent.dblClick(button)
  // Lets the dialog finish its opening animations before it is checked for having stayed open.
  await Promise.all(
    dialogs()[0]
      .getAnimations()
      .map(({ finished }) => finished),
  )
  expect(answered).not.toHaveBeenCalled()
  expect(dialogs()).toHaveLength(1)
})

test('the second click of a double click does not hit what lies below a message', async () => {
  const message = qx.$qxUtil.showModal('', 'Saved')
  const okButton = page.getByRole('button', { name: 'OK' })
  await expect.element(okButton).toBeVisible()
  const { left, top } = okButton.element().getBoundingClientRect()
  const button = document.body.appendChild(document.createElement('button'))
  onTestFinished(() => button.remove())
  button.textContent = 'Delete all'
  // The button starts at the corner of OK and is hidden by the message until the first click has
  // closed it. The second click then comes down over the button.
  button.style.cssText = `position: fixed; left: ${left}px; top: ${top}px; width: 100px; height: 50px`
  button.onclick = vi.fn()
  await okButton.dblClick()
  await message
  expect(button.onclick).not.toHaveBeenCalled()
  // A separate click afterwards has to work, since the button may not stay blocked.
  await page.getByRole('button', { name: 'Delete all' }).click()
  expect(button.onclick).toHaveBeenCalledOnce()
})

/** A button, what its clicks call, and a way to put another in its place. */
function addButton() {
  const host = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => host.remove())
  host.style.cssText = 'position: fixed; inset: 0'
  host.innerHTML = '<button>Next</button>'
  const button = () => host.firstElementChild!
  const onClick = vi.fn()
  // The handler sits on the host and not on the button, so a clone that takes the button's place
  // is still counted through bubbling.
  host.onclick = onClick
  return { button, onClick, replace: () => button().replaceWith(button().cloneNode(true)) }
}

/** Clicks at one place, with the browser's click `counts` and a `pause` in milliseconds between them. */
function clickOn(
  target: (i: number) => Element,
  pointerType: string,
  counts: number[],
  pause: number,
) {
  // Events get their time from here: with a `pause` of 300 the clicks happen at 0, 300, 600 and so
  // on, without any waiting.
  const time = vi.spyOn(Event.prototype, 'timeStamp', 'get')
  onTestFinished(() => time.mockRestore())
  for (const [i, detail] of counts.entries()) {
    time.mockReturnValue(i * pause)
    // `target` is called again for each event, because the handler of the click before may have
    // replaced the button.
    const { x, y } = target(i).getBoundingClientRect()
    const place = { clientX: x + 9, clientY: y + 9 }
    const click = { pointerType, detail, ...place, bubbles: true, cancelable: true }
    for (const type of ['pointerdown', 'click']) {
      // The event goes straight to the element, without the browser's search for what lies at that
      // point. The coordinates only tell the code under test that the place is the same.
      target(i).dispatchEvent(new PointerEvent(type, click))
    }
  }
}

test.each([
  ['each time if it stays', false, 3],
  ['once if another takes its place', true, 1],
])('quick clicks press a button %s', async (_, isReplaced, times) => {
  const { onClick, replace } = addButton()
  // Each click that gets through puts a new button under the pointer at once, as a page does when
  // it moves on to its next step.
  if (isReplaced) onClick.mockImplementation(replace)
  await page.getByRole('button', { name: 'Next' }).tripleClick()
  expect(onClick).toHaveBeenCalledTimes(times)
})

// The last number says how many clicks get through. With counts of 1, 2, 3, 3, 3 at 300 ms
// intervals, five clicks press four times, because only the second is dropped. Taps that each have
// a count of 1 are all let through, even though the button is replaced every time.
test.each([
  ['the second click of a slow double click', 'mouse', [1, 2], 450, 1],
  ['only the second of the clicks of a steady hand', 'mouse', [1, 2, 3, 3, 3], 300, 4],
  ['the second of steady taps on Windows', 'touch', [1, 2, 3, 1, 2], 300, 4],
  ['none of the steady taps on Android', 'touch', [1, 1, 1, 1, 1], 300, 5],
])('%s does not press what has come', (_, pointerType, counts, pause, times) => {
  const { button, onClick, replace } = addButton()
  onClick.mockImplementation(replace)
  clickOn(button, pointerType, counts, pause)
  expect(onClick).toHaveBeenCalledTimes(times)
})

test.each([
  ['mouse', 'dialog', [1, 2, 3, 3, 3]],
  ['mouse', 'form', [1, 2, 3, 3, 3]],
  ['touch', 'form', [1, 1, 1, 1, 1]],
])('a steady hand (%s) presses nothing in a %s that opens under it', (pointerType, tag, counts) => {
  const { button, onClick } = addButton()
  const style = 'position: fixed; inset: 0'
  const html = `<${tag} open style="${style}"><button type="button">OK</button></${tag}>`
  // The new element is placed inside the host, so a click that got through to its button would
  // bubble up and raise the count above 3.
  button().insertAdjacentHTML('afterend', html)
  const okButton = document.querySelector(`${tag}[open] > button`)!
  // The clicks at 0, 400 and 800 ms press the button that stays in place, and count. Those at 1200
  // and 1600 ms meet the OK button that has taken its place.
  clickOn((i) => (i < 3 ? button() : okButton), pointerType, counts, 400)
  expect(onClick).toHaveBeenCalledTimes(3)
})

test('quick taps tick checkboxes that are close together', async () => {
  const form = document.body.appendChild(document.createElement('form'))
  onTestFinished(() => form.remove())
  const addBox = (top: number) =>
    `<input type="checkbox" style="position: fixed; inset: ${top}px auto auto 0; margin: 0">`
  form.innerHTML = [0, 22, 44].map(addBox).join('')
  const boxes = [...form.querySelectorAll('input')]
  // Waits until nothing covers the screen that has just opened.
  await page.elementLocator(boxes[0]).hover()
  // Each tap has another target, but all three boxes were there before the first tap, so none may
  // be dropped. A dispatched click still performs a checkbox's default action, so `checked` tells
  // whether it got through.
  clickOn((i) => boxes[i], 'touch', [1, 1, 1], 400)
  expect(boxes.map(({ checked }) => checked)).toEqual([true, true, true])
})

test('a double tap does not press what has come while the finger was down', () => {
  const { button, onClick, replace } = addButton()
  const touch = { pointerType: 'touch', bubbles: true }
  const send = (type: string) => button().dispatchEvent(new PointerEvent(type, touch))
  // The second press begins on the old button. Its click comes after the replacement and goes to
  // the new one, which must not count although the finger went down before the change.
  for (const type of ['pointerdown', 'click', 'pointerdown']) send(type)
  replace()
  send('click')
  expect(onClick).toHaveBeenCalledOnce()
})

/**
 * The events that one touch produces. The palm is split in two, so that a tap can take place while
 * it rests on the screen.
 */
const gestures = {
  tap: ['pointerdown', 'click'],
  scroll: ['pointerdown', 'pointercancel'],
  stop: ['pointerdown', 'pointerup'],
  'palm down': ['pointerdown'],
  'palm up': ['pointercancel'],
}

// The keys are the times in milliseconds at which the gestures start, and the last number is the
// expected count of clicks. In the fourth case the taps at 0 and 200 form a double tap, which the
// scroll at 80 must not hide.
test.each<[string, Record<number, keyof typeof gestures>, number]>([
  ['a tap counts after a scroll', { 0: 'scroll', 200: 'tap' }, 1],
  [
    'a tap counts after one that only stops the scrolling',
    { 0: 'scroll', 300: 'stop', 500: 'tap' },
    1,
  ],
  ['a tap, a scroll and a tap count', { 0: 'tap', 500: 'scroll', 700: 'tap' }, 2],
  ['a double tap counts once despite a scroll', { 0: 'tap', 80: 'scroll', 200: 'tap' }, 1],
  [
    'a double tap counts once beside a palm',
    { 0: 'palm down', 50: 'tap', 99: 'palm up', 200: 'tap' },
    1,
  ],
])('%s', (_, touches, times) => {
  const { button, onClick, replace } = addButton()
  onClick.mockImplementation(replace)
  const time = vi.spyOn(Event.prototype, 'timeStamp', 'get')
  onTestFinished(() => time.mockRestore())
  // Number-like keys are listed in ascending order, so the gestures run in the order of their
  // times however a row is written.
  for (const [start, gesture] of Object.entries(touches)) {
    time.mockReturnValue(Number(start))
    // The palm is a second pointer, so that its events can be told from those of the finger.
    const pointerId = gesture.startsWith('palm') ? 2 : 1
    const touch = { pointerType: 'touch', pointerId, bubbles: true, cancelable: true }
    for (const type of gestures[gesture]) button().dispatchEvent(new PointerEvent(type, touch))
  }
  expect(onClick).toHaveBeenCalledTimes(times)
})

test('a dialog is not answered by somebody who goes on typing, until the keys have rested', async () => {
  const field = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => field.remove())
  const onAnswer = vi.fn()
  // The question is asked in the middle of the text, on release of the exclamation mark. The rest
  // of the text, with its Enter and Escape, is typed while the dialog opens.
  field.onkeyup = ({ key }) => {
    if (key === '!') void outcome(qx.$qxUtil.showConfirm('Leave it?')).then(onAnswer)
  }
  field.focus()
  // A busy machine may take so long for a key that the keys would count as rested.
  const time = vi.spyOn(Event.prototype, 'timeStamp', 'get').mockReturnValue(performance.now())
  onTestFinished(() => time.mockRestore())
  const question = page.getByRole('alertdialog')
  await Promise.all([
    // Looks for the notice from the start, since it goes after a while.
    expect.element(page.getByText('just opened')).toBeVisible(),
    userEvent.keyboard('Hello! you{Enter}{Escape} are'),
  ])
  // From here on events carry their real times again. With the time standing still, the keys could
  // never count as rested.
  time.mockRestore()
  await expect.element(question).toBeVisible()
  expect(onAnswer).not.toHaveBeenCalled()
  // Enter is pressed again and again until the dialog accepts it, which shows that the pause in
  // answering ends by itself.
  await vi.waitFor(async () => {
    await userEvent.keyboard('{Enter}')
    expect(onAnswer).toHaveBeenCalledWith(['resolved', undefined])
  })
})

test('a second press does not answer the question that a busy page was about to ask', async () => {
  const button = document.body.appendChild(document.createElement('button'))
  onTestFinished(() => button.remove())
  const onAnswer = vi.fn()
  // Typed by hand: the type of Vitest's browser provider would bring Node's types into the page.
  const session = cdp() as unknown as { send(method: string, params: object): Promise<unknown> }
  const key = { type: 'keyDown', key: 'Enter', text: '\r', windowsVirtualKeyCode: 13 }
  let pressed: Promise<unknown> | undefined
  const ask = () => {
    const end = performance.now() + 800
    // Keeps the page busy for 800 ms. A key that is pressed meanwhile waits and is delivered only
    // when the question is already on its way.
    while (performance.now() < end);
    void outcome(qx.$qxUtil.showConfirm('Submit it?')).then(onAnswer)
  }
  button.onclick = () => {
    // The protocol takes seconds since the epoch. Half a second ahead lies within the 800 ms of
    // `ask`, so by its time stamp the key was pressed before the question was there.
    const timestamp = Date.now() / 1000 + 0.5
    pressed = session.send('Input.dispatchKeyEvent', { ...key, timestamp })
    // Asks without a pause, in which the key could press the button a second time.
    ask()
  }
  button.focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  // The browser does not always acknowledge an injected key while other tests keep it busy.
  await within(2000, pressed!)
  expect(onAnswer).not.toHaveBeenCalled()
  // A key that is pressed after the dialog has appeared must still answer it, and the earlier
  // Enter may not add a second answer.
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(onAnswer).toHaveBeenCalledOnce())
})

test('a question ends with its account, and a message does not', async () => {
  const { $qxEvents: events, $qxSitesManager: sites, $qxUtil: util } = qx
  const question = outcome(util.showConfirm('Submit your work?'))
  await vi.waitFor(() => expect(qx.$qxOverlays.popups).toHaveLength(1))
  util.showModal('', 'It was saved.')
  // The same account is still current, so this login must leave both popups open.
  events.trigger(qxCoreEventLogin)
  expect(qx.$qxOverlays.popups).toHaveLength(2)
  const another = qx.$qxSitesFactory.makeSite('another', 'https://school.example', 'token')
  vi.spyOn(sites, 'getCurrentSite').mockReturnValue(another)
  // Now the current site is another one, so the question of the account before is rejected. The
  // message merely informs and stays.
  events.trigger(qxCoreEventLogin)
  expect(await question).toEqual(['rejected', undefined])
  expect(qx.$qxOverlays.popups.map(({ content }) => content.body)).toEqual(['It was saved.'])
})

test('a dialog with unsaved input outlasts other screens, and is not closed without a question', async () => {
  await openScreen(1)
  const onClose = vi.fn()
  const props = { title: 'Note', unsaved: true, onClose }
  qx.$qxOverlays.showDialog(() => import('./QxModal.vue'), props)
  const dialog = page.getByRole('dialog', { name: 'Note' })
  await expect.element(dialog).toBeVisible()
  await openScreen(2)
  await expect.element(page.getByRole('button', { name: 'screen 2' })).toBeVisible()
  // The dialog is kept in the document but closed while another screen is on top, so its input
  // survives until the user comes back.
  expect(dialogs().map(({ open }) => open)).toEqual([false])
  await qx.$qxNavigation.back()
  await expect.element(dialog).toBeVisible()

  // Does not return the promise of `back`. It may stay pending while the question is open, and the
  // loop has to go on to answer that question.
  const goBack = async () => void qx.$qxNavigation.back()
  for (const leave of [() => userEvent.keyboard('{Escape}'), goBack]) {
    await leave()
    await expect.element(page.getByRole('alertdialog')).toBeVisible()
    await page.getByRole('button', { name: 'Cancel' }).click()
    await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  }
  // After two refusals neither the dialog has been closed nor the screen below it left.
  expect([onClose.mock.calls.length, shownScreen()]).toEqual([0, 1])
  await page.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: 'OK' }).click()
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce())
})

test('the focus stays in a popup and returns to where it was', async () => {
  // Gives the focus to a known button, to which it has to return at the end.
  await page.getByRole('button', { name: 'screen 0' }).click()
  const answer = outcome(qx.$qxUtil.showConfirm('Sure?'))
  await expect.element(page.getByRole('button', { name: 'OK' })).toHaveFocus()
  // Two steps go beyond the button that has the focus, and would reach the page behind if the
  // popup did not hold the focus.
  await userEvent.tab()
  await userEvent.tab()
  await expect.element(page.getByRole('button', { name: 'screen 0' })).not.toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await answer
  await expect.element(page.getByRole('button', { name: 'screen 0' })).toHaveFocus()
})

// Entities are decoded even when they are escaped twice, and the result is shown as text. Tokens
// are masked after the decoding, which the quote in the fourth case shows. The value of a token is
// also masked where it appears under another name, so `x=Abc_1` becomes `x=secret`. In an object,
// `message` wins over `error` whatever their order.
test.each<[string, unknown, string, string]>([
  ['a text', 'It failed &amp; stopped', 'Error', 'It failed & stopped'],
  ['nothing', undefined, 'Error', ''],
  ['escaped tags', 'No &lt;b&gt; or &amp;lt;i&amp;gt; here', 'Error', 'No <b> or <i> here'],
  ['escaped tags in markup', '<b>No</b> &lt;i&gt; token=&quot;q1', 'Error', 'No <i> token="secret'],
  ['its fields in their order', { error: 'later', message: 'first' }, 'Error', 'first'],
  ['no known field', { code: 3, list: [1] }, 'Error', '{"code":3,"list":[1]}'],
  [
    'tokens',
    { message: 'wstoken=Abc_1&x=Abc_1 "privatetoken":"zz9"' },
    'Error',
    'wstoken=secret&x=secret "privatetoken":"secret"',
  ],
  ['tokens in plain text', 'token:q1w2 is unknown', 'Error', 'token:secret is unknown'],
  [
    'no programming error',
    new TypeError('x is undefined'),
    'Error',
    'Unexepected error. Please close and reopen the application to try again',
  ],
])('an error shows %s', async (_, error, title, text) => {
  qx.$qxUtil.showErrorModal(error)
  const popup = page.getByRole('alertdialog', { name: title })
  await expect.element(popup).toBeVisible()
  await expect.poll(() => dialogs()[0].querySelector('.qx-popup-body')?.textContent).toBe(text)
})

test('an error without a text shows the default, and some are not shown at all', async () => {
  const { $qxUtil: util } = qx
  // This value suppresses the popup, default text included.
  util.showErrorModalDefault('qxCoreDontShowError', 'qx.core.errorsync')
  expect(qx.$qxOverlays.popups).toEqual([])
  const open = vi.spyOn(qx.$qxOverlays, 'openPopup')
  // None of the four has a text for the user, so each of them falls back to the default. A
  // programming error counts as having none, although it has a message.
  for (const error of [undefined, {}, new TypeError('x is undefined'), '']) {
    util.showErrorModalDefault(error, 'qx.core.networkerrormsg')
  }
  util.showErrorModalDefault('The post is locked.', 'qx.core.errorsync', true, '1')
  const offline = qx.$qxLang.instant('qx.core.networkerrormsg')
  // Reads what was passed to `openPopup` and not what is on the screen, because repeated messages
  // are not shown again.
  const shown = open.mock.calls.map(([{ body, isOffline }]) => [body, isOffline])
  expect(shown).toEqual([...Array(4).fill([offline, true]), ['The post is locked.', false]])
  await vi.waitFor(() => expect(qx.$qxOverlays.popups).toHaveLength(1))
})

test('a message that is still open is not shown again, but each question is asked', async () => {
  const { $qxOverlays: overlays, $qxUtil: util } = qx
  for (const text of ['Lost', 'Lost', 'Late']) util.showErrorModal(text)
  expect(overlays.popups.map(({ content }) => content.body)).toEqual(['Lost', 'Late'])
  // Loops over a copy, since closing a popup takes it out of the list.
  for (const popup of [...overlays.popups]) popup.close()
  await expect.poll(() => overlays.popups).toHaveLength(0)
  // Closing a question rejects its promise. `allSettled` takes up both rejections, so they do not
  // surface as unhandled.
  void Promise.allSettled([util.showConfirm('Sure?'), util.showConfirm('Sure?')])
  await expect.poll(() => overlays.popups).toHaveLength(2)
  for (const popup of [...overlays.popups]) popup.close()
})

test('no script in a message runs, in any kind of overlay', async () => {
  const { $qxUtil: util } = qx
  // Contains two traps: an image that cannot load, whose handler would set `window.ran`, and an
  // expression that would appear as 2 if the text were compiled as a template.
  const hostile = '<img src="data:," onerror="window.ran = 1">{{ 1 + 1 }}'
  util.showModal(hostile, hostile)
  void outcome(util.showConfirm(hostile, hostile))
  void outcome(util.showPrompt(hostile, hostile, hostile))
  // Escaped here, because error messages have their entities decoded and would turn this into
  // markup again.
  util.showErrorModal('&lt;img src="data:," onerror="window.ran = 1"&gt;{{ 1 + 1 }}')
  util.showModalLoading(hostile)
  await util.showToast(hostile)
  await vi.waitFor(() =>
    expect(document.querySelectorAll('dialog :is(.qx-message, qx-format-text)')).toHaveLength(5),
  )
  const images = () => [...document.querySelectorAll<HTMLImageElement>('dialog img')]
  await vi.waitFor(() => expect(images()).not.toEqual([]))
  // `decode` settles only when the loading of an image has ended, and rejects for a broken one.
  // After this a handler would have had its chance to run, so the checks below do not come too
  // early.
  await Promise.allSettled(images().map((image) => image.decode()))
  expect(document.body.textContent).toContain('{{ 1 + 1 }}')
  expect(document.querySelector('[onerror]')).toBeNull()
  expect(window).not.toHaveProperty('ran')
})

test.each(['Arts & Crafts', '<img src="data:,">'])(
  'a cleaned name stays text: %s',
  async (name) => {
    const { $qxText: texts, $qxUtil: util } = qx
    const cleaned = await texts.formatText(`<b>${texts.escapeHTML(name)}</b>`, true, true)
    // The second name looks like a tag once it is decoded. The dialog must still be named after it
    // letter by letter, and not contain an image.
    void outcome(util.showConfirm(texts.plainMessage(`Delete ${cleaned}?`)))
    await expect.element(page.getByRole('alertdialog', { name: `Delete ${name}?` })).toBeVisible()
  },
)

test('controls in the text of a question neither answer it nor keep the user from answering', async () => {
  const answer = outcome(qx.$qxUtil.showConfirm('Delete <button>No, keep it</button>?'))
  await page.getByRole('button', { name: 'No, keep it' }).click()
  // The click before must have left the question open, or there would be no button to press here.
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await answer).toEqual(['rejected', undefined])

  // An empty required field stops the browser from submitting the form around it. OK has to close
  // the message all the same.
  const message = qx.$qxUtil.showModal('', 'Hello <input required>')
  await expect.element(page.getByRole('textbox')).toBeVisible()
  await page.getByRole('button', { name: 'OK' }).click()
  expect(await message).toBe('')
})

test('the loading overlay blocks the page until it is dismissed, even before it is there', async () => {
  const { $qxUtil: util } = qx
  // The overlay is dismissed in the same step in which it is requested, before Vue has rendered
  // it. It must not appear afterwards.
  util.showModalLoading().dismiss()
  await nextTick()
  expect(dialogs()).toEqual([])

  const first = util.showModalLoading()
  await vi.waitFor(() => expect(dialogs()[0].textContent).toBe('Loading'))
  await userEvent.keyboard('{Escape}{Escape}')
  expect(dialogs()).toHaveLength(1)
  // Chromium closes a dialog like this when Android's back button is pressed repeatedly.
  dialogs()[0].close()
  // The overlay has to open itself again, since the work that it stands for is still going on.
  await vi.waitFor(() => expect(dialogs()[0].open).toBe(true))
  first.dismiss()
  const second = util.showModalLoading('Sending')
  // Dismissing the first one again must not take away the overlay of the second.
  first.dismiss()
  await vi.waitFor(() => expect(dialogs()[0]?.textContent).toBe('Sending'))
  const third = util.showModalLoading()
  // The third one was requested before the second ended, so the page stays blocked and now shows
  // the third one's text.
  second.dismiss()
  await vi.waitFor(() => expect(dialogs()[0]?.textContent).toBe('Loading'))
  third.dismiss()
  await vi.waitFor(() => expect(dialogs()).toEqual([]))
})

test('the page is blocked while an action runs, and its failure is shown', async () => {
  const { $qxOverlays: overlays, $qxUtil: util } = qx
  const work = Promise.withResolvers<void>()
  const done = util.perform(() => work.promise, 'qx.core.errorsync')
  // Checked without waiting: the page is blocked as soon as `perform` is called, which leaves no
  // gap for a second click.
  expect(overlays.loading.value?.text).toBe('Loading')
  work.resolve()
  expect([await done, overlays.loading.value]).toEqual([true, undefined])
  // A failure does not reject. `perform` shows the error itself and returns false, and the overlay
  // goes in this case, too.
  expect(await util.perform(() => Promise.reject('It is locked.'), 'qx.core.errorsync')).toBe(false)
  expect(overlays.loading.value).toBeUndefined()
  expect(overlays.popups.map(({ content }) => content.body)).toEqual(['It is locked.'])
})

test('an action that ends after its user has left neither goes on nor shows its failure', async () => {
  const { $qxOverlays: overlays, $qxSitesManager: sites, $qxUtil: util } = qx
  const work = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const done = work.map(({ promise }) => util.perform(() => promise, 'qx.core.errorsync'))
  const another = qx.$qxSitesFactory.makeSite('another', 'https://school.example', 'token')
  // The user changes accounts while both actions are still running.
  vi.spyOn(sites, 'getCurrentSite').mockReturnValue(another)
  work[0].resolve()
  work[1].reject('It is locked.')
  // The action that succeeded gives false as well, so a caller that checks the result does not
  // carry on in the wrong account.
  expect(await Promise.all(done)).toEqual([false, false])
  expect(overlays.popups).toEqual([])
})

test('a toast takes the place of the one before, for its own time', async () => {
  const toasts = () => [...document.querySelectorAll('.qx-toast')].map((toast) => toast.textContent)
  // Only timeouts stand still. Animation frames and promises go on, so the toasts are still
  // rendered.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await qx.$qxUtil.showToast('first', false, 100)
  await qx.$qxUtil.showToast('qx.core.offline', true, 300)
  // The first toast's 100 ms are long over by now. Its timer must not have removed the second,
  // which stays for 299 ms and goes at 300.
  await vi.advanceTimersByTimeAsync(299)
  expect(toasts()).toEqual(['Offline'])
  await vi.advanceTimersByTimeAsync(1)
  expect(toasts()).toEqual([])
})

test('a guarded screen is asked once, whichever way the user goes back', async () => {
  await openScreen(1)
  const answers: { stay(): void; go(): void }[] = []
  // The executor's parameters are named after their meaning: resolving lets the user go, rejecting
  // keeps them on the screen. Each call adds an entry to `answers`, which the test settles later.
  const canLeave = vi.fn(
    () => new Promise<void>((go, stay) => void answers.push({ stay: () => stay(), go })),
  )
  qx.$qxUtil.blockLeaveView(views[1], canLeave)

  const byHeader = qx.$qxNavigation.back()
  await userEvent.keyboard('{Escape}')
  await browserBack()
  // The header, Escape and the browser have all asked to go back, but the open question is shared
  // by the three.
  expect(canLeave).toHaveBeenCalledTimes(1)
  answers[0].stay()
  expect(await byHeader).toBe(false)
  // The browser had already changed the address when the question was asked, so a refusal also has
  // to restore it.
  expect([shownScreen(), location.hash]).toEqual([1, '#/test?n=1'])

  // Only the first screen has a guard. Another one above it is left without a question.
  await openScreen(2)
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(shownScreen()).toBe(1))
  expect(canLeave).toHaveBeenCalledTimes(1)

  await browserBack()
  // A refusal does not use up the guard. The next attempt asks again, which gives the second entry
  // in `answers`.
  answers[1].go()
  await vi.waitFor(() => expect(shownScreen()).toBe(0))
})

test('the key that asks to leave does not answer the question, too', async () => {
  await openScreen(1)
  qx.$qxUtil.blockLeaveView(views[1], () => qx.$qxUtil.showConfirm('Leave it?'))
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog', { name: 'Leave it?' })).toBeVisible()
  await page.getByRole('button', { name: 'OK' }).click()
  await vi.waitFor(() => expect(shownScreen()).toBe(0))
})

test('the window does not close over a guarded screen without a question', async () => {
  // For a signed-in user `guardUnload` skips no screen on account of its name.
  vi.spyOn(qx.$qxSite, 'isLoggedIn').mockReturnValue(true)
  // `dispatchEvent` returns false if a listener has called `preventDefault`, so true means that
  // the window closes without a question.
  const closesAtOnce = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await openScreen(1)
  expect(closesAtOnce()).toBe(true)
  const guard = qx.$qxUtil.blockLeaveView(views[1], async () => {})
  await openScreen(2)
  // The guard belongs to the screen below the current one. Its work would be lost as well, so it
  // still counts.
  expect(closesAtOnce()).toBe(false)
  guard.unblock()
  expect(closesAtOnce()).toBe(true)
})

test('of two guards the newer one asks, until it is taken away', async () => {
  await openScreen(1)
  const older = vi.fn(() => Promise.reject())
  const newer = vi.fn(() => Promise.reject())
  const outerGuard = qx.$qxUtil.blockLeaveView(views[1], older)
  const innerGuard = qx.$qxUtil.blockLeaveView(views[1], newer)
  await qx.$qxNavigation.back()
  innerGuard.unblock()
  // A second call must do nothing. If it took away whichever guard is on top, the older one would
  // be gone and the next `back` would not ask.
  innerGuard.unblock()
  await qx.$qxNavigation.back()
  expect([newer.mock.calls.length, older.mock.calls.length]).toEqual([1, 1])
  // Going back through the guard itself leaves the screen without asking it, so the count of
  // `older` stays at 1.
  expect(await outerGuard.back()).toBe(true)
  expect(older).toHaveBeenCalledTimes(1)
})

test("the browser's back closes a popup and leaves the screen where it is", async () => {
  await openScreen(1)
  const answer = outcome(qx.$qxUtil.showConfirm('Sure?'))
  await vi.waitFor(() => expect(dialogs()).toHaveLength(1))
  await browserBack()
  expect(await answer).toEqual(['rejected', undefined])
  // The popup uses up the step back, so both the screen and the address are the same as before.
  expect([shownScreen(), location.hash]).toEqual([1, '#/test?n=1'])
})

test('Enter does not confirm a deletion by accident', async () => {
  const answer = outcome(qx.$qxUtil.confirmDelete('Delete the essay?'))
  // An ordinary question gives the focus to OK. Here it starts on Cancel, so that a hasty Enter
  // declines.
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(await answer).toEqual(['rejected', undefined])
})
