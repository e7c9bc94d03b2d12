import { nextTick, shallowReactive } from 'vue'
import type { Services } from '../services'
import { BackActions } from './back-actions'
import { BrowserHistory } from './browser-history'
import { States, type Params, type Target, type ViewState } from './states'
import { Visit, type Passage } from './visit'

export interface GoOptions {
  /** Takes the place of the current screen. */
  replace?: boolean
  /** Leaves no way back; `false` keeps it where the state would not. */
  root?: boolean
  /** Whether the screen slides in; it does unless told otherwise. */
  animate?: boolean
  /** Leaves without asking the screens that hold the user back. */
  force?: boolean
  /** The screen whose list the other one is opened from: it stands beside that, if there is room. */
  list?: Visit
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

  /** What the user's way back closes before it leaves a screen. */
  readonly above = new BackActions()

  readonly #run = Date.now().toString(36)
  readonly #guards: Guard[] = []
  readonly #startListeners = new Set<(target: Target) => void>()
  readonly #endListeners = new Set<(target: Target) => void>()
  #count = 0
  #latestChange = 0
  #latestBeside = 0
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

  /** The visible screen; of a list and the screen beside it the latter. */
  get current(): Visit | undefined {
    const top = this.visits.at(-1)
    return top?.beside ?? top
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

  /** The user's way back, by a key or the device's button: closes what lies above, or leaves the screen. */
  async goBack(): Promise<boolean> {
    return this.above.run() || this.back()
  }

  /** The screens below a visit, nearest first. */
  behind(visit: Visit): Visit[] {
    const { list } = visit
    const index = this.visits.indexOf(list ?? visit)
    return [...(list ? [list] : []), ...this.visits.slice(0, index).reverse()]
  }

  /**
   * Has the visible screen share the window with what was opened from its list, or not any more. An
   * open item keeps its screen: it changes between standing beside the list and lying above it.
   */
  split(list: Visit, isSplit: boolean) {
    const item = list.pane.value
    if (!item || list.isSplit.value === isSplit) {
      list.isSplit.value = isSplit
    } else if (isSplit) {
      this.visits.splice(this.visits.indexOf(item), 1)
      this.#history?.goTo(list.id)
      list.tell('entered', { other: item.target, back: true })
      list.isSplit.value = true
    } else {
      list.isSplit.value = false
      list.tell('leaving', { other: item.target, back: false })
      this.visits.push(item)
      this.#history?.push(item.id, this.states.address(item.state.name, item.params))
      list.tell('left', { other: item.target, back: false })
    }
  }

  async #open(wanted: Change, isTyped = false): Promise<boolean> {
    const change = this.#pass(wanted)
    if (!change) return false
    if (change.list?.isSplit.value) return this.#openBeside(change.list, change)
    const number = ++this.#latestChange
    const root = change.root ?? this.#clearsHistory(change.state)
    const leaving = root ? [...this.visits] : change.replace ? this.visits.slice(-1) : []
    if (!change.force && !(await this.#mayLeave(leaving))) return false
    for (const listener of this.#startListeners) listener(change)
    const visit = await this.#makeVisit(change)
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
    this.#remove(leaving.length)
    this.visits.push(visit)
    if (visit.list) visit.list.pane.value = visit
    from?.tell('left', { other: visit.target, back: false })
    await this.#tellEntered(visit, { other: from?.target, back: false })
    return true
  }

  /** Takes the place of what stands beside the list; what is there already stays as it is. */
  async #openBeside(list: Visit, change: Change): Promise<boolean> {
    const shown = list.pane.value
    if (shown && isVisitOf(shown, change)) return true
    const number = ++this.#latestBeside
    if (shown && !change.force && !(await this.#mayLeave([shown]))) return false
    const visit = await this.#makeVisit({ ...change, animate: false })
    if (number !== this.#latestBeside || !list.isSplit.value) return false
    for (const listener of this.#startListeners) listener(visit.target)
    shown?.tell('leaving', { other: visit.target, back: false })
    list.pane.value = visit
    shown?.tell('left', { other: visit.target, back: false })
    await this.#tellEntered(visit, { other: shown?.target, back: false })
    return true
  }

  /** Drops the topmost screens. */
  #remove(count: number) {
    for (const { list } of this.visits.splice(this.visits.length - count)) {
      if (list) list.pane.value = undefined
    }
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

  async #makeVisit(change: Change): Promise<Visit> {
    const state = this.#require(change.state)
    const screen = (await state.screen!()).default
    const params = { ...state.params, ...change.params }
    const id = `${this.#run}.${++this.#count}`
    // What stands beside a list has no room for another screen beside itself.
    const list = change.list?.list ? undefined : change.list
    return new Visit(id, state, params, screen, change.animate ?? true, list)
  }

  #require(name: string): ViewState {
    const state = this.states.get(name)
    if (!state?.screen) throw new Error(`State doesn't exist: ${name}`)
    return state
  }

  /** The browser has gone there already; the screens follow, or the browser is sent back. */
  async #followUser(visitId: string | undefined) {
    const followed = visitId
      ? !this.above.run() && (await this.#goDownTo(visitId))
      : await this.#goToAddress(true)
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
    this.#remove(this.visits.length - length)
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
