import { nextTick, shallowReactive } from 'vue'
import { tellAll } from '../listeners'
import { BackActions } from './back-actions'
import { openHistory, type VisitHistory } from './browser-history'
import { States, type Params, type Target, type ViewState } from './states'
import { Visit, type Passage } from './visit'

export interface GoOptions {
  /** Takes the place of the current screen. */
  replace?: boolean
  /** Leaves no way back; `false` keeps it where the state would not. */
  root?: boolean
  /** Whether the screen slides in; unless told otherwise, it does where there is a way back. */
  animate?: boolean
  /** Leaves without asking the screens that hold the user back. */
  force?: boolean
  /** The list whose item the screen shows: it stands beside that, if there is room. */
  list?: Visit
}

export interface Change extends Target, GoOptions {}

/** A change of screen begins, or has happened, or the screen could not be loaded and none came of it. */
type Moment = 'start' | 'end' | 'failure'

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

  /** Whether the window has room for a list and an item beside it. */
  hasRoomBeside = () => false

  /** What the user's way back closes before it leaves a screen. */
  readonly backActions = new BackActions()

  /** The browser's history may still hold ids that an earlier run of the page gave. */
  readonly #idPrefix = Date.now().toString(36)
  readonly #guards: Guard[] = []
  readonly #listeners: Record<Moment, Set<(target: Target) => void>> = {
    start: new Set(),
    end: new Set(),
    failure: new Set(),
  }
  #count = 0
  #latestChange = 0
  #latestItem = 0
  #isAsking = false
  #otherwise = ''
  #history: VisitHistory | undefined

  /** Opens the screen that the address names, or the one for addresses that name none. */
  start(otherwise: string): Promise<boolean> {
    this.#otherwise = otherwise
    this.#history = openHistory((visit) => void this.#followUser(visit))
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

  /** Hears every change of screen. */
  on(moment: Moment, listener: (target: Target) => void): () => void {
    this.#listeners[moment].add(listener)
    return () => this.#listeners[moment].delete(listener)
  }

  /** Opens a screen. Answers false when something kept the user where they were. */
  async go(state: string, params: Params = {}, options: GoOptions = {}): Promise<boolean> {
    return this.#open({ state, params, ...options })
  }

  /** Goes back over some screens. Answers false when there is no way back or a screen held the user. */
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

  /** The user's way back, by a key or the device's button: closes what lies above, or leaves the screen. */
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
   * Puts the open item of the visible list beside it where there is room for both, else above it. The
   * item's screen lives on. To be called when the room may have changed.
   */
  arrange() {
    const moved = this.#arrange()
    if (!moved?.list) return
    const passage = { other: moved.target, back: !!moved.outer }
    if (moved.outer) moved.list.tell('entered', passage)
    else for (const moment of ['leaving', 'left'] as const) moved.list.tell(moment, passage)
  }

  /** Answers the item, if there is one and it has changed its place. */
  #arrange(): Visit | undefined {
    const top = this.visits.at(-1)
    const list = top?.list ?? top
    const isSplit = this.hasRoomBeside()
    if (!list?.hasItems || list.isSplit.value === isSplit) return undefined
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
    const change = this.#pass(wanted)
    if (!change) return false
    const list = this.#listInSight(change)
    if (list?.isSplit.value) return this.#openBeside(list, change)
    const number = ++this.#latestChange
    const root = change.root ?? this.#clearsHistory(change.state)
    const leaving = root ? [...this.visits] : change.replace ? this.visits.slice(-1) : []
    if (!change.force && !(await this.mayLeave(leaving))) return false
    this.#announce('start', change)
    const animate = change.animate ?? !root
    const visit = await this.#makeVisit({ ...change, animate }, leaving.length ? undefined : list)
    if (!visit || number !== this.#latestChange || this.#hasLeft(visit.list)) return false
    // The window has become wide meanwhile.
    if (visit.outer) return this.#open(change)

    const address = this.#addressOf(visit)
    if (root) this.#history?.goToStart()
    if (root || change.replace || isTyped || !this.visits.length) {
      this.#history?.replace(visit.id, address)
    } else {
      this.#history?.push(visit.id, address)
    }
    const from = this.visits.at(-1)
    tell(from, 'leaving', { other: visit.target, back: false })
    this.#remove(root ? this.visits.length : leaving.length)
    this.visits.push(visit)
    if (visit.list) visit.list.item.value = visit
    tell(from, 'left', { other: visit.target, back: false })
    await this.#tellEntered(visit, { other: from?.target, back: false })
    return true
  }

  /** The list that an item joins. One that is covered, or that is an item itself, has no say. */
  #listInSight({ list }: Change): Visit | undefined {
    return list?.hasItems && list === this.visits.at(-1) ? list : undefined
  }

  #hasLeft(list: Visit | undefined): boolean {
    return !!list && list !== this.visits.at(-1)
  }

  /** Takes the place of the item beside the list; one that is open already stays as it is. */
  async #openBeside(list: Visit, change: Change): Promise<boolean> {
    const shown = list.item.value
    if (shown && isVisitOf(shown, change)) return true
    const number = ++this.#latestItem
    if (shown && !change.force && !(await this.mayLeave([shown]))) return false
    const visit = await this.#makeVisit({ ...change, animate: false }, list)
    if (!visit || number !== this.#latestItem || this.#hasLeft(list)) return false
    // The window has become narrow meanwhile.
    if (!visit.outer) return this.#open(change)
    this.#announce('start', visit.target)
    shown?.tell('leaving', { other: visit.target, back: false })
    list.item.value = visit
    shown?.tell('left', { other: visit.target, back: false })
    await this.#tellEntered(visit, { other: shown?.target, back: false })
    return true
  }

  /** Drops the topmost screens. */
  #remove(count: number) {
    for (const { list } of this.visits.splice(this.visits.length - count)) {
      if (list) list.item.value = undefined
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
    return [this.states.get(name), ...this.states.around(name)].some(
      (state) => state?.clearsHistory && !from?.startsWith(`${state.name}.`),
    )
  }

  /** Asks the screens that hold the user back, all open ones unless told otherwise. */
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
    const around = this.states.around(state.name).find((state) => state.frame)
    const loading = Promise.all([state.screen!(), around?.screen?.()])
    const loaded = await loading.catch((error) => console.error(error))
    if (!loaded) {
      this.#announce('failure', change)
      return undefined
    }
    const [screen, frame] = loaded
    const params = { ...state.params, ...change.params }
    const id = `${this.#idPrefix}-${++this.#count}`
    return new Visit(id, state, params, screen.default, !!change.animate, list, frame?.default)
  }

  #require(name: string): ViewState {
    const state = this.states.get(name)
    if (!state?.screen) throw new Error(`State doesn't exist: ${name}`)
    return state
  }

  /** The browser has gone there already; the screens follow, or the browser is sent back. */
  async #followUser(visitId: string | undefined) {
    const followed = visitId
      ? !this.backActions.run() && (await this.#goDownTo(visitId))
      : await this.#goToAddress(true)
    if (!followed) this.#history?.goTo(this.visits.at(-1)!.id)
  }

  async #goDownTo(visitId: string): Promise<boolean> {
    const open = [...this.visits]
    const index = open.findIndex((visit) => visit.id === visitId)
    if (index < 0 || !(await this.mayLeave(open.slice(index + 1)))) return false
    if (this.#hasChanged(open)) return false
    if (index < open.length - 1) await this.#dropAbove(index + 1)
    return true
  }

  /** Screens can open and close while the user is asked, and the answer is not about those. */
  #hasChanged(open: Visit[]): boolean {
    return this.visits.at(-1) !== open.at(-1)
  }

  #goToAddress(isTyped = false): Promise<boolean> {
    const target = this.states.find(location.hash) ?? { state: this.#otherwise }
    return this.#open(target, isTyped)
  }

  async #dropAbove(length: number): Promise<void> {
    // Whatever is still being loaded was to open above what the user leaves.
    this.#latestChange++
    const from = this.visits.at(-1)
    const to = this.visits[length - 1]
    const passage = { other: to.target, back: true }
    this.#announce('start', to.target)
    tell(from, 'leaving', passage)
    this.#remove(this.visits.length - length)
    tell(from, 'left', passage)
    // The window may have another size than when the user was here last.
    this.#arrange()
    await this.#tellEntered(this.visits.at(-1)!, { other: from?.target, back: true })
  }

  async #tellEntered(visit: Visit, passage: Passage) {
    await nextTick()
    tell(visit, 'entered', passage)
    this.#announce('end', visit.target)
  }

  #announce(moment: Moment, target: Target) {
    tellAll(this.#listeners[moment], target)
  }

  #addressOf({ state, params }: Visit): string {
    return this.states.address(state.name, params)
  }
}

/** Tells everything that the user sees with a visit: its screen and the one beside it. */
function tell(visit: Visit | undefined, ...about: Parameters<Visit['tell']>) {
  visit?.beside?.tell(...about)
  visit?.tell(...about)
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
