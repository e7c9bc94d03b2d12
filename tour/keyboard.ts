import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright-core'

/** Operates a page with Tab and Enter only, and fails wherever a control does not show its focus. */
export class Keyboard {
  constructor(private readonly page: Page) {}

  /** Presses Tab until the focused element has this text or label. */
  async tabTo(name: RegExp): Promise<void> {
    for (let presses = 0; presses < 80; presses++) {
      const focused = await this.page.evaluate(describeFocus)
      if (presses && focused && !focused.hasRing)
        throw new Error(`No focus ring on "${focused.name}".`)
      if (focused && name.test(focused.name)) return
      await this.page.keyboard.press('Tab')
    }
    throw new Error(`Tab does not reach ${name}.`)
  }

  async activate(name: RegExp, key = 'Enter'): Promise<void> {
    await this.tabTo(name)
    // A dialog or screen that has just opened ignores presses for half a second.
    await delay(600)
    await this.page.keyboard.press(key)
  }

  async type(name: RegExp, text: string): Promise<void> {
    await this.tabTo(name)
    await this.page.keyboard.type(text)
  }

  /** Checks where the application has put the focus by itself. */
  async expectFocus(name: RegExp): Promise<void> {
    const focused = await this.page.evaluate(describeFocus)
    if (focused?.hasRing && name.test(focused.name)) return
    throw new Error(`Expected a focus ring on ${name}, found ${JSON.stringify(focused)}.`)
  }
}

/** Runs in the page. */
function describeFocus() {
  const host = document.activeElement
  if (!host || host === document.body) return undefined
  const element = host.shadowRoot?.activeElement ?? host
  const label = (element as HTMLInputElement).labels?.[0]
  return {
    name: (host.ariaLabel ?? (label ?? host).textContent).trim(),
    // An element that only the application can focus, such as a title, needs no ring.
    hasRing:
      (element as HTMLElement).tabIndex < 0 ||
      [null, '::after'].some((part) => getComputedStyle(element, part).outlineStyle !== 'none'),
  }
}
