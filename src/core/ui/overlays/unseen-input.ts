import { nextTick, onUnmounted } from 'vue'
import type { Services } from '@/kernel/services'
import { supportsInputKeyboard } from '@/core/util-service/input'

/** Milliseconds without typing after which a new dialog or screen takes keys. */
const typingPause = 500
/** Milliseconds for which a new dialog or screen takes no click: the time of a quick double click. */
const clickPause = 250
/** The most milliseconds between two clicks of somebody who clicks on and on. */
const steadyPause = 600
/** Milliseconds for which the notice stays after the last key that was not taken. */
const noticeTime = 2500

/**
 * Keeps input from a dialog or screen that has only just appeared, for which it was not meant: keys of
 * somebody who goes on typing while it opens, a key that is held down or pressed twice, and the second tap of
 * a double tap. A user who types is told so; a double press or tap counts as one.
 */
export function useUnseenInput({ $qxNavigation: navigation, $qxUtil: util }: Services) {
  const controller = new AbortController()
  const { signal } = controller
  const typing = new Typing(() => void util.showToast('qx.core.justopened', true, noticeTime))
  const clicks = new DoubleClicks()
  const shield = new ClickShield(clicks)
  const onPointerdown = (event: PointerEvent) => {
    typing.end()
    clicks.note(event)
  }
  const options = { signal, capture: true }
  window.addEventListener('pointerdown', onPointerdown, options)
  window.addEventListener('click', (event) => clicks.check(event), options)
  window.addEventListener('focusin', (event) => typing.noteFocus(event), options)
  window.addEventListener('keydown', (event) => typing.check(event), options)
  // On-screen keyboards enter their text although the key event is cancelled.
  window.addEventListener('beforeinput', (event) => typing.checkInput(event), options)
  window.addEventListener('input', (event) => typing.noteInput(event), options)

  const stopListening = [
    navigation.on('end', () => shield.cover()),
    // Waits until Vue has removed the closed overlay from the page.
    navigation.backActions.onRemoved(() => void nextTick(() => shield.cover())),
  ]
  onUnmounted(() => {
    controller.abort()
    shield.remove()
    for (const stop of stopListening) stop()
  })
}

interface KeyPress {
  surface: Element
  key: string
  time: number
  /** Whether the key belongs to a text. */
  isText: boolean
}

/**
 * Follows the keyboard from one surface (a dialog or a screen) to the next. Typing ends with a pause,
 * a click, or a key that leads elsewhere on purpose.
 */
class Typing {
  #last?: KeyPress
  #cancelledAt = -Infinity

  constructor(private readonly onIgnoredText: () => void) {}

  end() {
    this.#last = undefined
  }

  /**
   * Restarts the pause: while the page was busy opening the new surface, the keys of a user who types on were
   * held up.
   */
  noteFocus(event: FocusEvent) {
    if (this.#last && surfaceOf(event) !== this.#last.surface) this.#last.time = event.timeStamp
  }

  check(event: KeyboardEvent) {
    if (!event.isTrusted || isModifier(event)) return
    const surface = surfaceOf(event)
    if (this.#last && this.#isCarriedOver(event, surface, this.#last)) {
      this.#cancelledAt = event.timeStamp
      // Enter does not prolong the wait, since it may already be meant for the new surface.
      if (event.key !== 'Enter') this.#last.time = event.timeStamp
      event.preventDefault()
      event.stopImmediatePropagation()
      if (this.#last.isText) this.onIgnoredText()
      return
    }
    const field = findField(event)
    // Enter in a field ends the typing: the user waits for what it opens.
    const submits = event.key === 'Enter' && field instanceof HTMLInputElement
    // Typing goes on even when a reload takes the focus from the field.
    const isText = (!!field || !!this.#last?.isText) && entersText(event) && !submits
    this.#last = { surface, key: event.key, time: event.timeStamp, isText }
  }

  checkInput(event: InputEvent) {
    if (event.timeStamp - this.#cancelledAt < 50) event.preventDefault()
  }

  /** Ends the typing when text is pasted into another surface, or filled in by a password manager. */
  noteInput(event: Event) {
    if (surfaceOf(event) !== this.#last?.surface) this.end()
  }

  #isCarriedOver(event: KeyboardEvent, surface: Element, last: KeyPress) {
    if (last.surface === surface || event.key === 'Tab') return false
    const isSecondPress = presses(event) && event.key === last.key
    const isRested = event.timeStamp - last.time >= typingPause
    return event.repeat || ((last.isText || isSecondPress) && !isRested)
  }
}

const surfaceOf = ({ target }: Event) =>
  (target instanceof Element && target.closest('dialog, .ion-page')) || document.body

const isModifier = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  ctrlKey || metaKey || altKey || ['Shift', 'Control', 'Meta', 'Alt', 'AltGraph'].includes(key)

/** Whether the key activates a button. */
const presses = ({ key }: KeyboardEvent) => key === 'Enter' || key === ' '

/** On-screen keyboards and input methods do not name the key. */
const entersText = ({ key }: KeyboardEvent) =>
  key.length === 1 || ['Enter', 'Backspace', 'Delete', 'Process', 'Unidentified'].includes(key)

function findField(event: Event): HTMLElement | undefined {
  const target = event.composedPath()[0]
  if (!(target instanceof HTMLElement)) return undefined
  return target.isContentEditable || supportsInputKeyboard(target) ? target : undefined
}

/**
 * Cancels the second click of a double click if the first one has changed what it would press: to another control,
 * or to another step of the same one (`data-step`), as with "Next" in a quiz. `ClickShield` covers only what opens,
 * and is gone before a slow second click. If the user clicks on steadily, not quickly, as on "Back", the third click
 * counts again, but not in a dialog, or on a button of a form or a step.
 */
class DoubleClicks {
  last = { x: 0, y: 0, time: -Infinity }
  /** The last press that has clicked. One that scrolls, or only stops the scrolling, is no first click. */
  #clicked = this.last
  /** Whether the last click is at least the third of a steady series, and sends nothing. */
  isSteady = false
  #count = 0
  #isQuick = false
  /** What is being pressed, and what the first click has pressed. */
  #control: Element | null = null
  #first: { control: Element | null; step?: string } = { control: null }

  note({ target, clientX: x, clientY: y, timeStamp: time }: PointerEvent) {
    const before = this.#clicked
    const pause = Math.hypot(x - before.x, y - before.y) < 24 ? time - before.time : Infinity
    this.last = { x, y, time }
    this.#count = pause < steadyPause ? this.#count + 1 : 1
    this.#control =
      target instanceof Element ? target.closest('a, button, input, label, ion-item') : null
    // Even a steady hand must not answer a question that opens under it, or send a page that nobody has seen. It may
    // tick one checkbox after another.
    const isGuarded = !!this.#control?.closest('dialog, form button, [data-step] button')
    this.#isQuick = pause < (isGuarded ? steadyPause : clickPause)
    this.isSteady = this.#count > 2 && !this.#isQuick
  }

  check(event: PointerEvent) {
    this.#clicked = this.last
    const [control, first] = [this.#control, this.#first]
    const step = control?.closest<HTMLElement>('[data-step]')?.dataset.step
    // Android gives each tap a click count of 1.
    const isRepeated = event.detail > 1 || (event.pointerType === 'touch' && this.#isQuick)
    if (!isRepeated || this.isSteady) this.#first = { control, step }
    // A tap clicks what is below the finger when it is lifted, which may have replaced what it has touched.
    else if (control !== first.control || step !== first.step || control?.isConnected === false) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
}

/**
 * An invisible element in the top layer that takes the clicks for a moment. Test scripts wait until nothing covers
 * a button, and so wait for its end. If the clicks were only cancelled, a script's first click would be lost.
 */
class ClickShield {
  readonly #element = document.createElement('div')
  #timer = 0

  constructor(private readonly clicks: DoubleClicks) {
    this.#element.className = 'qx-click-shield'
    this.#element.popover = 'manual'
  }

  /**
   * Covers a surface that opens after a click only around the click, where the second tap of a double tap
   * comes. One that opens by itself takes the user by surprise, and is covered whole.
   */
  cover() {
    const { x, y, time } = this.clicks.last
    const isAnswer = performance.now() - time < 1000
    const area = isAnswer
      ? { left: `${x - 24}px`, top: `${y - 24}px`, width: '48px', height: '48px' }
      : { left: '0', top: '0', width: '100vw', height: '100vh' }
    this.remove()
    // Whoever clicks on and on, such as on "Back", means the next screen, too.
    if (isAnswer && this.clicks.isSteady) return
    Object.assign(this.#element.style, area)
    // The shield goes into an open modal dialog: outside of that it would be inert, and let clicks through.
    const dialog = [...document.querySelectorAll('dialog:modal')].at(-1)
    ;(dialog ?? document.body).append(this.#element)
    this.#element.showPopover()
    this.#timer = window.setTimeout(() => this.remove(), clickPause)
  }

  remove() {
    clearTimeout(this.#timer)
    this.#element.remove()
  }
}
