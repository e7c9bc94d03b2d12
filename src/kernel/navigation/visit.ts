import { shallowRef, type Component } from 'vue'
import { ignore } from '@/kernel/log'
import { notifyAll } from '../listeners'
import type { Params, Target, ViewState } from './states'

/** The navigation that showed or left a screen. */
export interface ViewTransition {
  /** The previous screen on entering, the next one on leaving. */
  other?: Target
  /** Whether the user goes back. */
  back: boolean
}

export type TransitionListener = (transition: ViewTransition) => void

type VisitEvent = 'entered' | 'leaving' | 'left'

/**
 * An entry of the view stack. Two visits of one state are two mounted screens. A covered visit
 * stays mounted until it is removed from the stack.
 */
export class Visit {
  /** Whether this is the list of a split view. */
  isList = false

  /** The detail visit that was opened from this list. */
  readonly item = shallowRef<Visit>()

  /** Whether the detail is in the second pane, rather than on the stack above the list. */
  readonly isSplit = shallowRef(false)

  /** Whether a list has opened this screen by itself, and the user has not chosen it since. */
  readonly isUnasked = shallowRef(false)

  readonly #listeners: Record<VisitEvent, Set<TransitionListener>> = {
    entered: new Set(),
    leaving: new Set(),
    left: new Set(),
  }
  readonly #leaveGuards: { ask: () => Promise<unknown>; hasWork: () => boolean }[] = []

  constructor(
    readonly id: string,
    readonly state: ViewState,
    readonly params: Params,
    readonly screen: Component,
    public animate: boolean,
    /** The split view list whose detail this is. */
    readonly list?: Visit,
    /** The layout component around the screen. */
    readonly frame?: Component,
  ) {}

  /** The state's name. In the detail pane: the list's name, "." and the state's last segment. */
  get name(): string {
    const { name } = this.state
    return this.outer ? `${this.outer.name}.${name.slice(name.lastIndexOf('.') + 1)}` : name
  }

  /** The list, while this screen is in the detail pane. */
  get outer(): Visit | undefined {
    return this.list?.isSplit.value ? this.list : undefined
  }

  /** The visit in this list's detail pane. */
  get beside(): Visit | undefined {
    return this.isSplit.value ? this.item.value : undefined
  }

  get target(): Target {
    return { state: this.name, params: this.params }
  }

  on(event: VisitEvent, listener: TransitionListener): () => void {
    this.#listeners[event].add(listener)
    return () => this.#listeners[event].delete(listener)
  }

  emit(event: VisitEvent, transition: ViewTransition) {
    notifyAll(this.#listeners[event], transition)
  }

  /**
   * Adds a leave guard: `ask` resolves when the screen may be destroyed. Only the newest guard is asked. A
   * closing window cannot wait for `ask`, so `hasWork` tells synchronously whether work would be lost.
   * Returns a function that removes the guard.
   */
  hold(ask: () => Promise<unknown>, hasWork = () => true): () => void {
    const guard = { ask, hasWork }
    this.#leaveGuards.push(guard)
    return () => {
      const index = this.#leaveGuards.indexOf(guard)
      if (index >= 0) this.#leaveGuards.splice(index, 1)
    }
  }

  /** Runs the leave guards, that of the detail pane first. */
  async mayLeave(): Promise<boolean> {
    if (this.beside && !(await this.beside.mayLeave())) return false
    const guard = this.#leaveGuards.at(-1)
    if (!guard) return true
    return guard.ask().then(
      () => true,
      ignore('leave the screen', () => false),
    )
  }

  /** A guarded screen sets this if it saves its work when the window closes, so that nobody need be asked. */
  savesOnUnload = false

  get isHeld(): boolean {
    return this.#leaveGuards.length > 0 || !!this.beside?.isHeld
  }

  get hasWork(): boolean {
    return this.#leaveGuards.some(({ hasWork }) => hasWork()) || !!this.beside?.hasWork
  }
}
