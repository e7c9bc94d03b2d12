import { nextTick, shallowReactive } from 'vue'
import { Latest } from '../latest'
import { notifyAll } from '../listeners'
import { BackActions } from './back-actions'
import { isOwnEntry, openHistory, type VisitHistory } from './browser-history'
import { States, type Params, type Target, type ViewState } from './states'
import { Visit, type ViewTransition } from './visit'

export interface GoOptions {
  /** Replaces the current screen. */
  replace?: boolean
  /** Clears the view stack; `false` overrides the state's `clearsHistory`. */
  root?: boolean
  /** Whether the screen slides in. By default it does unless the stack is cleared. */
  animate?: boolean
  /** Skips the leave guards. */
  force?: boolean
  /** Opens the screen as the detail of this split view list. */
  list?: Visit
  /** Whether the list opens its detail by itself, without a choice of the user. */
  unasked?: boolean
}

export interface Change extends Target, GoOptions {}

/** "failure" means that the screen's chunk could not be loaded, so nothing changed. */
type NavigationEvent = 'start' | 'end' | 'failure'

/** Runs before a navigation. Returns another one to redirect, or false to cancel. */
export type Guard = (change: Change) => Change | false | undefined

/** The router: a stack of mounted screens, mirrored in the browser history. */
export class Navigation {
  readonly states = new States()

  /** The open screens, the visible one last. */
  readonly visits: Visit[] = shallowReactive([])

  /** Whether the window is wide enough for both panes of a split view. */
  hasRoomBeside = () => false

  /** Overlays that "back" closes before it leaves a screen. */
  readonly backActions = new BackActions()

  /** Keeps visit ids unique across reloads: the browser history still has those from before. */
  readonly #idPrefix = Math.random().toString(36).slice(2)
  readonly #guards: Guard[] = []
  readonly #listeners: Record<NavigationEvent, Set<(target: Target) => void>> = {
    start: new Set(),
    end: new Set(),
    failure: new Set(),
  }
  /** For a screen that was closed while covered: the screen below it, which its history entry now opens. */
  readonly #closed = new Map<string, string>()
  #count = 0
  readonly #latestChange = new Latest()
  readonly #latestItem = new Latest()
  #isAsking = false
  #fallback = ''
  #history: VisitHistory | undefined

  /** Opens the state that the URL names, or the fallback. */
  start(fallback: string): Promise<boolean> {
    this.#fallback = fallback
    this.#history = openHistory((visit) => void this.#onPopstate(visit))
    return this.#goToAddress()
  }

  /** Resolves when the browser history has caught up. */
  settled(): Promise<unknown> {
    return this.#history?.settled() ?? Promise.resolve()
  }

  /** Stops writing to the browser history, and resolves when what was queued is done. */
  async detachHistory(): Promise<void> {
    const settled = this.settled()
    this.#history = undefined
    await settled
  }

  /** The visible screen; in a two-pane split view, the detail. */
  get current(): Visit | undefined {
    const top = this.visits.at(-1)
    return top?.beside ?? top
  }

  guard(guard: Guard) {
    this.#guards.push(guard)
  }

  /** Returns a function that unsubscribes. */
  on(event: NavigationEvent, listener: (target: Target) => void): () => void {
    this.#listeners[event].add(listener)
    return () => this.#listeners[event].delete(listener)
  }

  /** Opens a screen. Resolves to false when the navigation was cancelled or superseded. */
  async go(state: string, params: Params = {}, options: GoOptions = {}): Promise<boolean> {
    return this.#open({ state, params, ...options })
  }

  /** Pops screens. Resolves to false when the stack is too short or a leave guard refused. */
  async back(steps = 1, options: Pick<GoOptions, 'force'> = {}): Promise<boolean> {
    if (steps < 1 || steps >= this.visits.length) return false
    const open = [...this.visits]
    if (!options.force && !(await this.mayLeave(open.slice(-steps)))) return false
    if (this.#hasChanged(open)) return false
    const dropped = this.#dropAbove(open.length - steps)
    this.#history?.goTo(this.visits.at(-1)!.id)
    await dropped
    return true
  }

  /**
   * Removes one screen without asking, as after a save. Screens that the user has opened above it
   * meanwhile stay. Resolves to false for a screen that cannot go: one in a detail pane, or the only one.
   */
  async close(visit: Visit): Promise<boolean> {
    if (!this.isOpen(visit)) return true
    const index = this.visits.indexOf(visit)
    if (index < 1) return false
    // No animation: during one, whoever types on would still type into the form that is closing.
    visit.animate = false
    if (index === this.visits.length - 1) return this.back(1, { force: true })
    this.#closed.set(visit.id, this.visits[index - 1].id)
    this.visits.splice(index, 1)
    if (visit.list) visit.list.item.value = undefined
    return true
  }

  /** Whether a screen still exists: visible, covered, or in a detail pane. */
  isOpen(visit: Visit): boolean {
    const { outer } = visit
    return this.visits.includes(outer ?? visit) && (!outer || outer.item.value === visit)
  }

  /** Handles Escape and the hardware back button: closes the top overlay, or else pops a screen. */
  async goBack(): Promise<boolean> {
    return this.backActions.run() || this.back()
  }

  /** The screens below a visit, nearest first. */
  behind(visit: Visit): Visit[] {
    const { list } = visit
    const index = this.visits.indexOf(list ?? visit)
    return [...(list ? [list] : []), ...this.visits.slice(0, index).reverse()]
  }

  /**
   * Moves the detail between the second pane and the stack, without remounting it. Call this when
   * the window width may have changed.
   */
  arrange() {
    const moved = this.#arrange()
    if (!moved?.list) return
    const transition = { other: moved.target, back: !!moved.outer }
    if (moved.outer) moved.list.emit('entered', transition)
    else for (const event of ['leaving', 'left'] as const) moved.list.emit(event, transition)
  }

  /** Moves the detail to where there is room for it. Returns its visit if it has moved. */
  #arrange(): Visit | undefined {
    const top = this.visits.at(-1)
    const list = top?.list ?? top
    const isSplit = this.hasRoomBeside()
    if (!list?.isList || list.isSplit.value === isSplit) return undefined
    list.isSplit.value = isSplit
    const item = list.item.value
    if (!item) return undefined
    this.#history?.goTo(list.id)
    if (isSplit) this.visits.pop()
    else {
      this.visits.push(item)
      this.#history?.push(item.id, this.#addressOf(item))
    }
    return item
  }

  async #open(wanted: Change, isTyped = false): Promise<boolean> {
    const change = this.#runGuards(wanted)
    if (!change) return false
    const list = this.#visibleList(change)
    if (list?.isSplit.value) return this.#openBeside(list, change)
    const isLatest = this.#latestChange.begin()
    const root = change.root ?? this.#clearsHistory(change.state)
    const leaving = root ? [...this.visits] : change.replace ? this.visits.slice(-1) : []
    if (!change.force && !(await this.mayLeave(leaving))) return false
    this.#announce('start', change)
    const animate = change.animate ?? !root
    const visit = await this.#makeVisit({ ...change, animate }, leaving.length ? undefined : list)
    if (!visit || !isLatest() || this.#hasLeft(visit.list)) return false
    // The window became wide while the screen was loading, so the detail goes beside the list.
    if (visit.outer) return this.#open(change)

    const address = this.#addressOf(visit)
    if (root) this.#history?.goToStart()
    if (root || change.replace || isTyped || !this.visits.length) {
      this.#history?.replace(visit.id, address)
    } else {
      this.#history?.push(visit.id, address)
    }
    const from = this.visits.at(-1)
    emit(from, 'leaving', { other: visit.target, back: false })
    this.#remove(root ? this.visits.length : leaving.length)
    this.visits.push(visit)
    if (visit.list) visit.list.item.value = visit
    emit(from, 'left', { other: visit.target, back: false })
    await this.#emitEntered(visit, { other: from?.target, back: false })
    return true
  }

  /**
   * The list to open a detail in. A list that is covered, or is a detail itself, does not count.
   */
  #visibleList({ list }: Change): Visit | undefined {
    return list?.isList && list === this.visits.at(-1) ? list : undefined
  }

  #hasLeft(list: Visit | undefined): boolean {
    return !!list && list !== this.visits.at(-1)
  }

  /** Replaces the detail pane's screen, unless it shows the same target already. */
  async #openBeside(list: Visit, change: Change): Promise<boolean> {
    const shown = list.item.value
    if (shown && isVisitOf(shown, change)) {
      if (!change.unasked) shown.isUnasked.value = false
      return true
    }
    const isLatest = this.#latestItem.begin()
    if (shown && !change.force && !(await this.mayLeave([shown]))) return false
    const visit = await this.#makeVisit({ ...change, animate: false }, list)
    if (!visit || !isLatest() || this.#hasLeft(list)) return false
    // The window became narrow while the screen was loading, so the detail covers the list.
    if (!visit.outer) return this.#open(change)
    this.#announce('start', visit.target)
    shown?.emit('leaving', { other: visit.target, back: false })
    list.item.value = visit
    shown?.emit('left', { other: visit.target, back: false })
    await this.#emitEntered(visit, { other: shown?.target, back: false })
    return true
  }

  /** Drops the topmost screens. */
  #remove(count: number) {
    for (const { list } of this.visits.splice(this.visits.length - count)) {
      if (list) list.item.value = undefined
    }
  }

  /** Runs the guards in order; a redirect runs them all again. */
  #runGuards(change: Change): Change | undefined {
    for (const guard of this.#guards) {
      const answer = guard(change)
      if (answer === false) return undefined
      if (answer) return this.#runGuards(answer)
    }
    return change
  }

  #clearsHistory(name: string): boolean {
    const from = this.visits.at(-1)?.state.name
    return [this.states.get(name), ...this.states.ancestors(name)].some(
      (state) => state?.clearsHistory && !from?.startsWith(`${state.name}.`),
    )
  }

  /** Runs the leave guards of the given screens, by default of all. */
  async mayLeave(leaving = this.visits): Promise<boolean> {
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

  async #makeVisit(change: Change, list?: Visit): Promise<Visit | undefined> {
    const state = this.#require(change.state)
    const layout = this.states.ancestors(state.name).find((state) => state.frame)
    const loading = Promise.all([state.screen!(), layout?.screen?.()])
    const loaded = await loading.catch((error) => console.error(error))
    if (!loaded) {
      this.#announce('failure', change)
      return undefined
    }
    const [screen, frame] = loaded
    const params = { ...state.params, ...change.params }
    const id = `${this.#idPrefix}-${++this.#count}`
    const animate = !!change.animate
    const visit = new Visit(id, state, params, screen.default, animate, list, frame?.default)
    visit.isUnasked.value = !!change.unasked
    return visit
  }

  #require(name: string): ViewState {
    const state = this.states.get(name)
    if (!state?.screen) throw new Error(`State doesn't exist: ${name}`)
    return state
  }

  /** Handles popstate: the screens follow the history, or the history step is undone. */
  async #onPopstate(visitId: string | undefined) {
    const followed = visitId
      ? !this.backActions.run() && (await this.#goDownTo(visitId))
      : await this.#goToAddress(true)
    if (!followed || visitId) this.#history?.goTo(this.visits.at(-1)!.id)
  }

  async #goDownTo(visitId: string): Promise<boolean> {
    const open = [...this.visits]
    const belowClosed = this.#closed.get(visitId)
    if (belowClosed) return this.#goDownTo(belowClosed)
    const index = open.findIndex((visit) => visit.id === visitId)
    if (index < 0 || !(await this.mayLeave(open.slice(index + 1)))) return false
    if (this.#hasChanged(open)) return false
    if (index < open.length - 1) await this.#dropAbove(index + 1)
    return true
  }

  /** The stack can change while a leave guard waits for the user, which voids the answer. */
  #hasChanged(open: Visit[]): boolean {
    return this.visits.length !== open.length || this.visits.at(-1) !== open.at(-1)
  }

  #goToAddress(isTyped = false): Promise<boolean> {
    const target = this.states.find(location.hash)
    const isOpen = target && this.states.get(target.state)?.openedBy !== 'application'
    const isAllowed = isOpen || isOwnEntry()
    return this.#open(target && isAllowed ? target : { state: this.#fallback }, isTyped)
  }

  async #dropAbove(length: number): Promise<void> {
    // Cancels a screen that is still loading, as it was meant to open above the one being left.
    this.#latestChange.cancel()
    const from = this.visits.at(-1)
    const to = this.visits[length - 1]
    const transition = { other: to.target, back: true }
    this.#announce('start', to.target)
    emit(from, 'leaving', transition)
    this.#remove(this.visits.length - length)
    emit(from, 'left', transition)
    // The window may have been resized since this screen was last shown.
    this.#arrange()
    await this.#emitEntered(this.visits.at(-1)!, { other: from?.target, back: true })
  }

  async #emitEntered(visit: Visit, transition: ViewTransition) {
    await nextTick()
    emit(visit, 'entered', transition)
    this.#announce('end', visit.target)
  }

  #announce(event: NavigationEvent, target: Target) {
    notifyAll(this.#listeners[event], target)
  }

  #addressOf({ state, params }: Visit): string {
    return this.states.address(state.name, params)
  }
}

/** Emits an event on a visit and on its detail pane. */
function emit(visit: Visit | undefined, ...about: Parameters<Visit['emit']>) {
  visit?.beside?.emit(...about)
  visit?.emit(...about)
}

function isVisitOf(visit: Visit, { state, params = {} }: Change): boolean {
  const wanted = { ...visit.state.params, ...params }
  return (
    visit.state.name === state &&
    Object.keys({ ...visit.params, ...wanted }).every((key) => visit.params[key] === wanted[key])
  )
}

declare module '../services' {
  interface Services {
    $qxNavigation: Navigation
  }
}
