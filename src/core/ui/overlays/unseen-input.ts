import { nextTick, onUnmounted } from 'vue'
import type { Services } from '@/kernel/services'
import { supportsInputKeyboard } from '@/core/util-service/input'

/** Milliseconds without a key after which the next one counts as an answer to what is shown. */
const typingPause = 800
/** The same for somebody who types letters at a surface that takes none, and so has not seen it. */
const blindTypingPause = 2000
/** A surface that opens this soon after a key, in milliseconds, has interrupted the typing. */
const interruption = 1500
/** Two taps or presses within this time, in milliseconds, are a double one. */
const doubleTime = 400
/** Milliseconds that a user needs at least to see that a screen has changed by itself. */
const reactionTime = 300
/** Input that comes this soon after a surface was sent before, and was held up by a busy page. */
const backlogTime = 100
/** Milliseconds for which the notice stays after the last key that was not taken. */
const noticeTime = 2500

/**
 * Keeps input from what has only just appeared, and so was not meant by it: keys of somebody who goes
 * on typing while a dialog or another screen opens, a key that is held down or pressed twice, and the
 * second tap of a double tap. Whoever types is told so; a double press or tap counts as one.
 */
export function useUnseenInput({ $qxNavigation: navigation, $qxLang: language }: Services) {
  const controller = new AbortController()
  const { signal } = controller
  const notice = new Notice()
  const typing = new Typing((surface) => {
    notice.show(surface, language.instant('qx.core.justopened'))
  })
  const shield = new ClickShield()
  const onPointerdown = (event: PointerEvent) => {
    typing.end()
    shield.note(event)
  }
  const options = { signal, capture: true }
  window.addEventListener('pointerdown', onPointerdown, options)
  window.addEventListener('focusin', (event) => typing.noteFocus(event), options)
  window.addEventListener('keydown', (event) => typing.check(event), options)
  // On-screen keyboards enter their text although the key event is cancelled.
  window.addEventListener('beforeinput', (event) => typing.checkInput(event), options)
  window.addEventListener('input', (event) => typing.noteInput(event), options)

  const stopListening = [
    navigation.on('end', () => shield.coverNewScreen()),
    // The overlay is still there: it is removed with the next update of the page.
    navigation.backActions.onRemoved(() => void nextTick(() => shield.coverLastClick())),
  ]
  onUnmounted(() => {
    controller.abort()
    shield.remove()
    notice.remove()
    for (const stop of stopListening) stop()
  })
}

/**
 * Follows the keyboard from one surface (a dialog or a screen) to the next. Typing ends with a pause,
 * a click, or a key that leads elsewhere on purpose.
 */
class Typing {
  #last?: {
    surface: Element
    key: string
    time: number
    isText: boolean
    submits: boolean
    isBlind?: boolean
  }
  /** When each surface first had the focus. */
  readonly #opened = new WeakMap<Element, number>()
  #cancelledAt = -Infinity

  constructor(private readonly onIgnoredText: (surface: Element) => void) {}

  end() {
    this.#last = undefined
  }

  noteFocus(event: FocusEvent) {
    const surface = surfaceOf(event)
    if (!this.#opened.has(surface)) this.#opened.set(surface, event.timeStamp)
  }

  check(event: KeyboardEvent) {
    if (!event.isTrusted || isModifier(event)) return
    const surface = surfaceOf(event)
    if (this.#isCarriedOver(event, surface)) {
      this.#cancelledAt = event.timeStamp
      event.preventDefault()
      event.stopImmediatePropagation()
      // Enter may already be meant for the dialog, and is heard as soon as the letters rest.
      if (entersText(event) && event.key !== 'Enter') {
        Object.assign(this.#last!, { time: event.timeStamp, isBlind: true })
      }
      if (this.#last?.isText) this.onIgnoredText(surface)
      flash(surface)
      return
    }
    const field = findField(event)
    // A reload can take the focus from the field, and the typing goes on.
    const isTyping = !!field || !!this.#last?.isText
    this.#last = {
      surface,
      key: event.key,
      time: event.timeStamp,
      isText: isTyping && entersText(event),
      submits: event.key === 'Enter' && field instanceof HTMLInputElement,
    }
  }

  checkInput(event: InputEvent) {
    if (event.timeStamp - this.#cancelledAt < 50) event.preventDefault()
  }

  /** What was pasted, or filled in by a password manager, is no typing that goes on. */
  noteInput(event: Event) {
    if (surfaceOf(event) !== this.#last?.surface) this.end()
  }

  #isCarriedOver(event: KeyboardEvent, surface: Element): boolean {
    const last = this.#last
    if (!last || last.surface === surface || event.key === 'Tab') return false
    if (event.repeat) return true
    // What follows a submitted field is what the user waits for.
    if (last.submits) return false
    const pause = event.timeStamp - last.time
    const opened = this.#opened.get(surface) ?? 0
    const age = event.timeStamp - opened
    if (!last.isText) {
      return presses(event) && event.key === last.key && (pause < doubleTime || age < backlogTime)
    }
    // A page that is busy opening the surface holds up the keys, which is no pause of the user's.
    const rest = Math.min(pause, age)
    const isLetter = event.key.length === 1 && event.key !== ' '
    const isBlind = last.isBlind || (isLetter && !findField(event))
    return opened - last.time < interruption && rest < (isBlind ? blindTypingPause : typingPause)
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

/** Draws the eye of somebody who looks at the keys to the dialog that does not take them yet. */
function flash(surface: Element) {
  if (!(surface instanceof HTMLDialogElement)) return
  const outline = ['3px solid var(--qx-primary-color)', '3px solid transparent']
  surface.animate({ outline }, 600)
}

/** A toast inside a surface: outside of a modal dialog, screen readers would not read it. */
class Notice {
  readonly #element = document.createElement('div')
  #timer = 0

  constructor() {
    this.#element.className = 'qx-toast'
    this.#element.popover = 'manual'
    this.#element.role = 'alert'
  }

  show(surface: Element, text: string) {
    if (this.#element.parentElement !== surface) {
      this.#element.textContent = text
      surface.append(this.#element)
      this.#element.showPopover()
    }
    clearTimeout(this.#timer)
    this.#timer = window.setTimeout(() => this.remove(), noticeTime)
  }

  remove() {
    clearTimeout(this.#timer)
    this.#element.remove()
  }
}

/**
 * An invisible element that takes the clicks for a moment, in the top layer. Unlike an ignored click, it
 * is seen by scripts that wait until a button can be clicked.
 */
class ClickShield {
  readonly #element = document.createElement('div')
  #timer = 0
  #last = { x: 0, y: 0, time: -Infinity }

  constructor() {
    this.#element.className = 'qx-click-shield'
    this.#element.popover = 'manual'
  }

  note({ clientX: x, clientY: y, timeStamp: time }: PointerEvent) {
    this.#last = { x, y, time }
  }

  /** The second tap of a double tap comes to the same place. */
  coverLastClick() {
    const { x, y, time } = this.#last
    const area = { left: `${x - 24}px`, top: `${y - 24}px`, width: '48px', height: '48px' }
    this.#show(Math.max(time + doubleTime - performance.now(), backlogTime), area)
  }

  /** A screen that follows no click comes as a surprise wherever the pointer is. */
  coverNewScreen() {
    if (performance.now() - this.#last.time < 1000) this.coverLastClick()
    else this.#show(reactionTime, { left: '0', top: '0', width: '100vw', height: '100vh' })
  }

  remove() {
    clearTimeout(this.#timer)
    this.#element.remove()
  }

  #show(duration: number, area: Record<'left' | 'top' | 'width' | 'height', string>) {
    this.remove()
    Object.assign(this.#element.style, area)
    // A modal dialog makes everything outside of it inert, which lets clicks through.
    const dialog = [...document.querySelectorAll('dialog:modal')].at(-1)
    ;(dialog ?? document.body).append(this.#element)
    this.#element.showPopover()
    this.#timer = window.setTimeout(() => this.remove(), duration)
  }
}
