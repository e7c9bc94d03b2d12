/* These functions are serialised and run in the page, so they cannot use anything outside them. */

declare global {
  interface Window {
    /** `changes` counts DOM mutations and IndexedDB transactions, `transactions` the open ones. */
    tourActivity: { changes: number; transactions: number }
  }
}

/** Runs before the page's own scripts. */
export function trackActivity() {
  if (window !== top) return
  const activity = (window.tourActivity = { changes: 0, transactions: 0 })
  new MutationObserver(() => activity.changes++).observe(document, {
    subtree: true,
    childList: true,
  })
  const { transaction } = IDBDatabase.prototype
  IDBDatabase.prototype.transaction = function (...args) {
    const opened = transaction.apply(this, args)
    activity.changes++
    activity.transactions++
    for (const end of ['complete', 'abort']) {
      opened.addEventListener(end, () => activity.transactions--)
    }
    return opened
  }
}

/**
 * Postpones the service worker that precaches the whole build until `awaitPrecache` asks for it. It
 * costs more than a third of a walk's start-up, and only walks that go offline need it.
 */
export function deferPrecache() {
  if (window !== top || !navigator.serviceWorker) return
  const requested = new Promise((resolve) => addEventListener('tour-precache', resolve))
  const register = navigator.serviceWorker.register.bind(navigator.serviceWorker)
  navigator.serviceWorker.register = async (script, options) => {
    if (script === 'page-copy.js') await requested
    return register(script, options)
  }
}

/** Drops debug messages: Playwright would forward each with its stack, and only errors are checked. */
export function muteDebugLog() {
  console.debug = () => {}
}

/** Resolves to whether the service worker controls the page within `timeout`. */
export function awaitPrecache(timeout: number): Promise<boolean> {
  dispatchEvent(new Event('tour-precache'))
  return new Promise((resolve) => {
    if (navigator.serviceWorker.controller) resolve(true)
    navigator.serviceWorker.addEventListener('controllerchange', () => resolve(true))
    setTimeout(resolve, timeout, false)
  })
}

/** Watches the page for three frames and says what it is still busy with, if anything. */
export async function findActivity(allowsSpinners: boolean): Promise<string | undefined> {
  const { changes } = window.tourActivity
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  const shown = <T extends Element>(selector: string) =>
    [...document.querySelectorAll<T>(selector)].filter((element) =>
      element.checkVisibility({ visibilityProperty: true }),
    )
  const willEnd = ({ playState, effect }: Animation) =>
    playState === 'running' && Number(effect?.getComputedTiming().endTime) < 2000
  const spinners = 'ion-spinner:not(ion-refresher *), progress:indeterminate, [aria-busy="true"]'

  if (!allowsSpinners && shown(spinners).length) return 'a spinner is showing'
  if (window.tourActivity.transactions) return 'an IndexedDB transaction is open'
  if (window.tourActivity.changes !== changes) return 'the DOM or the database keeps changing'
  if (document.getAnimations().some(willEnd)) return 'an animation is running'
  if (document.fonts.status === 'loading') return 'a font is loading'
  if (shown<HTMLImageElement>('img:not([loading="lazy"])').some((image) => !image.complete)) {
    return 'an image is loading'
  }
  return undefined
}

/**
 * The index of the element that a user would take: visible, in the topmost dialog if one is open,
 * outside the side menu, and a control rather than plain text. -1 when there is none.
 */
export function pickReachable(elements: Element[]): number {
  const dialog = [...document.querySelectorAll('dialog:modal')].at(-1)
  const isWithin = (element: Element, selector: string): boolean => {
    const root = element.getRootNode()
    return (
      !!element.closest(selector) || (root instanceof ShadowRoot && isWithin(root.host, selector))
    )
  }
  const hostOf = (element: Element): Element => {
    const root = element.getRootNode()
    return root instanceof ShadowRoot ? hostOf(root.host) : element
  }
  const reachable = elements.filter(
    (element) =>
      element.checkVisibility({ visibilityProperty: true }) &&
      !isWithin(element, '[inert], nav.menu') &&
      (!dialog || dialog.contains(hostOf(element))),
  )
  const controls =
    'a, button, input, select, textarea, label, summary, ion-toggle, .ion-activatable, ' +
    '[contenteditable], [role="button"], [role="link"], [role="tab"]'
  return elements.indexOf(reachable.find((element) => isWithin(element, controls)) ?? reachable[0])
}

/**
 * What nobody should read, in visible text and in attributes that are read out: language keys, unfilled
 * placeholders, missing values, and markup that was taken for text.
 */
export function findRawTexts(): string[] {
  const attributes = ['aria-label', 'title', 'placeholder', 'alt']
  const texts = [document.title, document.body.innerText]
  const collect = (root: ParentNode) => {
    for (const element of root.querySelectorAll('*')) {
      if (!element.checkVisibility({ visibilityProperty: true })) continue
      texts.push(...attributes.map((name) => element.getAttribute(name) ?? ''))
      // Ionic moves aria-label into the shadow root.
      if (element.shadowRoot) collect(element.shadowRoot)
    }
  }
  collect(document)
  const keys = /\bqxa?\.\w+\.[\w.:-]+|\{\{\s*\$a[\w.]*\s*\}\}/gi
  const values = /\b(?:undefined|NaN|Invalid Date)\b|\[object \w+\]/g
  const markup = /&#\d+;|<span\b/g
  const text = texts.join('\n')
  return [...new Set([keys, values, markup].flatMap((raw) => text.match(raw) ?? []))]
}

/** The outermost elements that stick out of the window, except in areas made to scroll sideways. */
export function findOverflow(): string[] {
  const width = document.documentElement.clientWidth
  const search = (element: Element): string[] => {
    const style = getComputedStyle(element)
    if (style.display === 'none' || style.visibility === 'hidden') return []
    // qx-format-text confines a site's fixed elements to its own box.
    if (style.position === 'fixed' && element.closest('qx-format-text')) return []
    const { left, right } = element.getBoundingClientRect()
    if (right - left > 1 && (left < -1 || right > width + 1)) {
      const name = [element.localName, ...element.classList].slice(0, 3).join('.')
      const text = element.textContent.trim().slice(0, 40)
      return [`${name} "${text}" spans ${Math.round(left)} to ${Math.round(right)} px`]
    }
    const scrolls = ['auto', 'scroll'].includes(style.overflowX) && element !== document.body
    if (scrolls || style.textOverflow === 'ellipsis' || element instanceof SVGElement) return []
    // An unbreakable word overflows without widening its element.
    const hasLongWord =
      style.overflowX === 'visible' &&
      !element.childElementCount &&
      left + element.scrollWidth > width + 1
    if (hasLongWord) return [`the text "${element.textContent.trim().slice(0, 40)}"`]
    return [...element.children].flatMap(search)
  }
  return search(document.body)
}

/** By how many pixels the window would have to grow to show the whole screen without scrolling. */
export function measureHiddenHeight(): number {
  if (document.querySelector('dialog:modal')) return 0
  const contents = [...document.querySelectorAll('ion-content:not([inert] *)')]
  const scrollers = contents.map((content) => content.shadowRoot?.querySelector('[part~=scroll]'))
  return Math.max(0, ...scrollers.map((area) => (area ? area.scrollHeight - area.clientHeight : 0)))
}
