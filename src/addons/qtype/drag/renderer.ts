import type { Services } from '@/kernel/services'
import type { Point } from './picture'

/** A question as it stands in the page. */
export interface RenderedQuestion {
  /** The site's markup, with its images loaded. From here on only the renderer changes it. */
  area: HTMLElement
  /** The hidden inputs, which alone hold the answer. */
  inputs: HTMLInputElement[]
}

/** What the drag types share: the ways to operate them, and following the area's size. */
export abstract class DragRenderer {
  readonly #life = new AbortController()
  protected readonly signal = this.#life.signal

  constructor(
    protected readonly qx: Services,
    protected readonly area: HTMLElement,
    protected readonly readonly: boolean,
  ) {}

  /** Shows the answer. */
  protected abstract draw(): void
  /** Adapts sizes to the area, which is visible. */
  protected abstract fit(): void
  /** `point` is in the viewport; the keyboard and screen readers give none. */
  protected abstract tap(target: Element, point?: Point): void
  protected abstract deselect(): void
  /** Takes the drag that a control shows out of the answer. */
  protected abstract sendHome(control: Element): void
  /** Returns whether the key was used. */
  protected onOtherKey?(control: Element, event: KeyboardEvent): boolean

  start(): this {
    this.draw()
    this.#followSize()
    if (!this.readonly) this.#listen()
    return this
  }

  destroy() {
    this.#life.abort()
  }

  /** Changes an answer, and tells the form as a control that the user operates would. */
  protected write(input: HTMLInputElement, value: string) {
    if (input.value === value) return
    input.value = value
    input.dispatchEvent(new Event('input', { bubbles: true }))
    input.dispatchEvent(new Event('change', { bubbles: true }))
  }

  #followSize() {
    const fit = () => {
      if (this.area.offsetWidth && !this.signal.aborted) this.fit()
    }
    // In the next frame, because fitting changes the observed size.
    const observer = new ResizeObserver(() => requestAnimationFrame(fit))
    observer.observe(this.area)
    this.signal.addEventListener('abort', () => observer.disconnect())
    document.fonts.addEventListener('loadingdone', fit, { signal: this.signal })
    fit()
  }

  #listen() {
    const { area, signal } = this
    const tap = ({ target, clientX: x, clientY: y }: MouseEvent) => {
      this.tap(target as Element, x || y ? { x, y } : undefined)
    }
    area.addEventListener('click', tap, { signal })
    area.addEventListener('keydown', (event) => this.#onKey(event), { signal })
  }

  #onKey(event: KeyboardEvent) {
    const control = event.target as Element
    if (control.role !== 'button' || control.matches('a')) return
    if (event.ctrlKey || event.metaKey || event.altKey) return
    if (event.key === 'Enter' || event.key === ' ') this.tap(control)
    else if (event.key === 'Delete' || event.key === 'Backspace') this.sendHome(control)
    else if (event.key === 'Escape') this.deselect()
    else if (!this.onOtherKey?.(control, event)) return
    event.preventDefault()
  }
}
