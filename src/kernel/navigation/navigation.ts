import { nextTick, shallowReactive } from 'vue'
import type { Services } from '../services'
import { BrowserHistory } from './browser-history'
import { States, type Params, type Target, type ViewState } from './states'
import { Visit, type Passage } from './visit'

export interface GoOptions {
  /** Takes the place of the current screen. */
  replace?: boolean
  /** Leaves no way back. */
  root?: boolean
  /** Whether the screen slides in; it does unless told otherwise. */
  animate?: boolean
  /** Leaves without asking the screens that hold the user back. */
  force?: boolean
}

export interface Change extends Target, GoOptions {}

/** Looks at a change before it happens: may answer another one in its place, or false to refuse it. */
export type Guard = (change: Change) => Change | false | undefined

/**
 * Which screens are open, one above the other, and every way from one to the next. The browser's
 * history follows it.
 */
export class Navigation {
  readonly states = new States()

  /** The open screens, the visible one last. */
  readonly visits: Visit[] = shallowReactive([])

  readonly #run = Date.now().toString(36)
  readonly #guards: Guard[] = []
  readonly #startListeners = new Set<(target: Target) => void>()
  readonly #endListeners = new Set<(target: Target) => void>()
  #count = 0
  #latestChange = 0
  #isAsking = false
  #otherwise = ''
  #history: BrowserHistory | undefined

  constructor(_qx: Services) {}

  /** Opens the screen that the address names, or the one for addresses that name none. */
  start(otherwise: string): Promise<boolean> {
    this.#otherwise = otherwise
    this.#history = new BrowserHistory((visit) => void this.#followUser(visit))
    return this.#goToAddress()
  }

  /** Resolves when the browser's history has followed. */
  settled(): Promise<unknown> {
    return this.#history?.settled() ?? Promise.resolve()
  }

  /** The visible screen: its visit, or that of the right pane of its split view. */
  get current(): Visit | undefined {
    const top = this.visits.at(-1)
    return top?.pane.value ?? top
  }

  guard(guard: Guard) {
    this.#guards.push(guard)
  }

  /** Hears every change of screen as it begins (`start`) or when it has happened (`end`). */
  on(moment: 'start' | 'end', listener: (target: Target) => void): () => void {
    const listeners = moment === 'start' ? this.#startListeners : this.#endListeners
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  /** Opens a screen. Answers false when something kept the user where they were. */
  async go(state: string, params: Params = {}, options: GoOptions = {}): Promise<boolean> {
    return this.#open({ state, params, ...options })
  }

  /** Goes back over some screens. Answers false when there is no way back or a screen held the user. */
  async back(steps = 1, options: Pick<GoOptions, 'force'> = {}): Promise<boolean> {
    if (steps < 1 || steps >= this.visits.length) return false
    const leaving = this.visits.slice(-steps)
    if (!options.force && !(await this.#mayLeave(leaving))) return false
    const dropped = this.#dropAbove(this.visits.length - steps)
    this.#history?.goTo(this.visits.at(-1)!.id)
    await dropped
    return true
  }

  /** The screens below a visit, nearest first. */
  behind(visit: Visit): Visit[] {
    const index = this.visits.indexOf(visit.outer ?? visit)
    return [...(visit.outer ? [visit.outer] : []), ...this.visits.slice(0, index).reverse()]
  }

  /** Shows a state in the right pane of a screen's split view, in place of what is there. */
  async openInPane(outer: Visit, state: string, params: Params = {}): Promise<boolean> {
    const shown = outer.pane.value
    if (shown && !(await this.#mayLeave([shown]))) return false
    const name = `${outer.name}.${state.slice(state.lastIndexOf('.') + 1)}`
    const visit = await this.#makeVisit({ state, params, animate: false }, name, outer)
    for (const listener of this.#startListeners) listener(visit.target)
    shown?.tell('leaving', { other: visit.target, back: false })
    outer.pane.value = visit
    shown?.tell('left', { other: visit.target, back: false })
    await this.#tellEntered(visit, { other: shown?.target, back: false })
    return true
  }

  async #open(wanted: Change, isTyped = false): Promise<boolean> {
    const change = this.#pass(wanted)
    if (!change) return false
    const number = ++this.#latestChange
    const root = change.root || this.#clearsHistory(change.state)
    const leaving = root ? [...this.visits] : change.replace ? this.visits.slice(-1) : []
    if (!change.force && !(await this.#mayLeave(leaving))) return false
    for (const listener of this.#startListeners) listener(change)
    const visit = await this.#makeVisit(change, change.state)
    if (number !== this.#latestChange) return false

    const address = this.states.address(change.state, change.params)
    if (root) this.#history?.goToStart()
    if (root || change.replace || isTyped || !this.visits.length) {
      this.#history?.replace(visit.id, address)
    } else {
      this.#history?.push(visit.id, address)
    }
    const from = this.visits.at(-1)
    from?.tell('leaving', { other: visit.target, back: false })
    this.visits.splice(this.visits.length - leaving.length, leaving.length, visit)
    from?.tell('left', { other: visit.target, back: false })
    await this.#tellEntered(visit, { other: from?.target, back: false })
    return true
  }

  /** The guards in turn; one that answers another change has it looked at from the beginning. */
  #pass(change: Change): Change | undefined {
    for (const guard of this.#guards) {
      const answer = guard(change)
      if (answer === false) return undefined
      if (answer) return this.#pass(answer)
    }
    return change
  }

  #clearsHistory(name: string): boolean {
    const from = this.visits.at(-1)?.state.name
    return this.states
      .around(name)
      .some((state) => state.clearsHistory && !from?.startsWith(`${state.name}.`))
  }

  async #mayLeave(leaving: Visit[]): Promise<boolean> {
    if (!leaving.some((visit) => visit.isHeld)) return true
    if (this.#isAsking) return false
    this.#isAsking = true
    try {
      for (const visit of leaving.toReversed()) {
        if (!(await visit.mayLeave())) return false
      }
      return true
    } finally {
      this.#isAsking = false
    }
  }

  async #makeVisit(change: Change, name: string, outer?: Visit): Promise<Visit> {
    const state = this.#require(change.state)
    const screen = (await state.screen!()).default
    const params = { ...state.params, ...change.params }
    const id = `${this.#run}.${++this.#count}`
    return new Visit(id, name, state, params, screen, change.animate ?? true, outer)
  }

  #require(name: string): ViewState {
    const state = this.states.get(name)
    if (!state?.screen) throw new Error(`State doesn't exist: ${name}`)
    return state
  }

  /** The browser has gone there already; the screens follow, or the browser is sent back. */
  async #followUser(visitId: string | undefined) {
    const followed = visitId ? await this.#goDownTo(visitId) : await this.#goToAddress(true)
    if (!followed) this.#history?.goTo(this.visits.at(-1)!.id)
  }

  async #goDownTo(visitId: string): Promise<boolean> {
    const index = this.visits.findIndex((visit) => visit.id === visitId)
    if (index < 0 || !(await this.#mayLeave(this.visits.slice(index + 1)))) return false
    if (index < this.visits.length - 1) await this.#dropAbove(index + 1)
    return true
  }

  #goToAddress(isTyped = false): Promise<boolean> {
    const target = this.states.find(location.hash) ?? { state: this.#otherwise }
    return this.#open(target, isTyped)
  }

  async #dropAbove(length: number): Promise<void> {
    const from = this.visits.at(-1)
    const to = this.visits[length - 1]
    const passage = { other: to.target, back: true }
    for (const listener of this.#startListeners) listener(to.target)
    from?.tell('leaving', passage)
    this.visits.splice(length)
    from?.tell('left', passage)
    await this.#tellEntered(to, { other: from?.target, back: true })
  }

  async #tellEntered(visit: Visit, passage: Passage) {
    await nextTick()
    visit.tell('entered', passage)
    for (const listener of this.#endListeners) listener(visit.target)
  }
}

declare module '../services' {
  interface Services {
    $qxNavigation: Navigation
  }
}
