import { shallowRef, type Component } from 'vue'
import { tellAll } from '../listeners'
import type { Params, Target, ViewState } from './states'

/** How a screen came to be shown, or to be left. */
export interface Passage {
  /** The screen on the other side, if any. */
  other?: Target
  /** Whether the user goes back. */
  back: boolean
}

export type PassageListener = (passage: Passage) => void

type Moment = 'entered' | 'leaving' | 'left'

/**
 * One showing of a state. Two visits of one state are two living screens; a visit below the top
 * keeps its screen, and its screen is destroyed with it.
 */
export class Visit {
  /** Whether this is a list that can have the screen of an item beside it. */
  hasItems = false

  /** The screen of the item that was opened from this list. */
  readonly item = shallowRef<Visit>()

  /** Whether that screen stands beside the list; else it lies above it like any other. */
  readonly isSplit = shallowRef(false)

  readonly #listeners: Record<Moment, Set<PassageListener>> = {
    entered: new Set(),
    leaving: new Set(),
    left: new Set(),
  }
  readonly #holds: (() => Promise<unknown>)[] = []

  constructor(
    readonly id: string,
    readonly state: ViewState,
    readonly params: Params,
    readonly screen: Component,
    readonly animate: boolean,
    /** The list whose item this screen shows. */
    readonly list?: Visit,
    /** The screen of the frame that this one is shown in. */
    readonly frame?: Component,
  ) {}

  /** The state's name; beside a list that of the list's state, "." and its own last part. */
  get name(): string {
    const { name } = this.state
    return this.outer ? `${this.outer.name}.${name.slice(name.lastIndexOf('.') + 1)}` : name
  }

  /** The list that this screen stands beside, and whose header it shares. */
  get outer(): Visit | undefined {
    return this.list?.isSplit.value ? this.list : undefined
  }

  /** The screen beside this one's list. */
  get beside(): Visit | undefined {
    return this.isSplit.value ? this.item.value : undefined
  }

  get target(): Target {
    return { state: this.name, params: this.params }
  }

  on(moment: Moment, listener: PassageListener): () => void {
    this.#listeners[moment].add(listener)
    return () => this.#listeners[moment].delete(listener)
  }

  tell(moment: Moment, passage: Passage) {
    tellAll(this.#listeners[moment], passage)
  }

  /**
   * Holds the user back: `ask` resolves when the screen may be destroyed. The newest hold asks.
   * Answers a function that lets go.
   */
  hold(ask: () => Promise<unknown>): () => void {
    this.#holds.push(ask)
    return () => {
      const index = this.#holds.indexOf(ask)
      if (index >= 0) this.#holds.splice(index, 1)
    }
  }

  /** Asks the screen, the one beside it first, whether it may be destroyed. */
  async mayLeave(): Promise<boolean> {
    if (this.beside && !(await this.beside.mayLeave())) return false
    const ask = this.#holds.at(-1)
    if (!ask) return true
    return ask().then(
      () => true,
      () => false,
    )
  }

  get isHeld(): boolean {
    return this.#holds.length > 0 || !!this.beside?.isHeld
  }
}
