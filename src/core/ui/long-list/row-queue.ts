import { nextTick, shallowReactive, type InjectionKey } from 'vue'

const busyQueues = shallowReactive(new Set<RowQueue>())

/** Whether any long list has rows left to render. Reactive. */
export const isRenderingRows = () => busyQueues.size > 0

/** Spreads the rendering of a list's rows, nested ones included, over frames, in document order. */
export class RowQueue {
  #budget: number
  #isScheduled = false
  /** Rows that were added since the last one was rendered. They are its children, so they come next. */
  #arrived: (() => void)[] = []
  #waiting: (() => void)[] = []
  /** The rows in `#arrived` and `#waiting` that have not been cancelled. */
  readonly #live = new Set<() => void>()

  /** `screenful` rows render at once, then half as many per frame, so that input is not delayed. */
  constructor(
    private readonly onDrained: () => void,
    private readonly screenful = 24,
  ) {
    this.#budget = screenful
  }

  /** Calls `render` now or in a later frame. Returns a function that cancels the call. */
  add(render: () => void): () => void {
    if (this.#budget > 0) {
      this.#budget--
      render()
    } else {
      this.#arrived.push(render)
      this.#live.add(render)
      busyQueues.add(this)
    }
    this.#schedule()
    return () => this.#live.delete(render)
  }

  #schedule() {
    if (this.#isScheduled) return
    this.#isScheduled = true
    // The timeout lets the browser paint the frame first.
    requestAnimationFrame(() => setTimeout(() => void this.#renderBatch()))
  }

  async #renderBatch() {
    this.#budget = Math.ceil(this.screenful / 2)
    while (this.#budget > 0 && this.#live.size) {
      this.#waiting.unshift(...this.#arrived.splice(0))
      const render = this.#waiting.shift()
      if (!render || !this.#live.delete(render)) continue
      this.#budget--
      render()
      await nextTick()
    }
    this.#isScheduled = false
    if (this.#live.size) return this.#schedule()
    this.#budget = this.screenful
    this.#arrived = []
    this.#waiting = []
    busyQueues.delete(this)
    this.onDrained()
  }
}

export const rowQueueKey: InjectionKey<RowQueue> = Symbol('row queue')
