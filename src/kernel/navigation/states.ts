import type { Component } from 'vue'
import { withoutPasswords } from '../passwords'

export type Params = Record<string, unknown>

/** A route, opened by name. */
export interface ViewState {
  /** Such as `site.mod_forum`; the part before the last "." names the parent state. */
  name: string
  /** Relative to the parent state's path, such as "/mod_forum". */
  path: string
  /** Lazily loaded. A state without a screen is abstract and only groups others. */
  screen?: () => Promise<{ default: Component }>
  /** The parameters with their defaults. */
  params?: Params
  /**
   * The screen is a layout: it wraps the child states' screens and stays mounted while they change.
   */
  frame?: boolean
  /** Entering from outside this state clears the view stack. */
  clearsHistory?: boolean
  /**
   * Who may open the state by its address. By default, only the browser's address bar. `texts`: also links in
   * texts from a site, since the parameters are only ids. `application`: only the application, since the
   * parameters are content, URLs or accounts, with which a link could fake a screen.
   */
  openedBy?: 'texts' | 'application'
}

/** The destination of a navigation. */
export interface Target {
  state: string
  params?: Params
}

export class States {
  readonly #states = new Map<string, ViewState>()

  add(...states: ViewState[]) {
    for (const state of states) {
      if (this.#states.has(state.name)) throw new Error(`State '${state.name}' is declared twice.`)
      this.#states.set(state.name, state)
    }
  }

  get(name: string): ViewState | undefined {
    return this.#states.get(name)
  }

  /** A state's ancestors, nearest first. */
  ancestors(name: string): ViewState[] {
    const parent = name.slice(0, Math.max(0, name.lastIndexOf('.')))
    if (!parent) return []
    const state = this.#states.get(parent)
    return [...(state ? [state] : []), ...this.ancestors(parent)]
  }

  /** The URL hash of a state. Objects, long strings, default values and passwords in links are left out. */
  address(name: string, params: Params = {}): string {
    const own = this.#states.get(name)
    const path = [...(own ? [own] : []), ...this.ancestors(name)].reduceRight(
      (path, state) => path + state.path,
      '',
    )
    const simple = Object.entries(params).filter(
      ([key, value]) => isSimple(value) && value !== own?.params?.[key],
    )
    const query = new URLSearchParams(
      simple.map(([key, value]) => [key, withoutPasswords(String(value))]),
    )
    return `#${path}${simple.length ? `?${query}` : ''}`
  }

  /** Parses a hash such as "#/site/mod_forum?courseid=5". */
  find(address: string): Target | undefined {
    const [path, query = ''] = address.replace(/^#/, '').split('?')
    for (const state of this.#states.values()) {
      if (state.screen && !state.frame && this.address(state.name) === `#${path}`) {
        return { state: state.name, params: Object.fromEntries(new URLSearchParams(query)) }
      }
    }
    return undefined
  }

  /** Like `find`, for an address in a text that anybody may have written. */
  findLinked(address: string): Target | undefined {
    const target = this.find(address)
    const state = target && this.#states.get(target.state)
    if (state?.openedBy !== 'texts') return undefined
    const params = Object.entries(target?.params ?? {}).filter(([key]) =>
      Object.hasOwn(state.params ?? {}, key),
    )
    return { state: state.name, params: Object.fromEntries(params) }
  }
}

function isSimple(value: unknown): boolean {
  if (typeof value === 'string') return value !== '' && value.length <= 100
  return typeof value === 'number' || typeof value === 'boolean'
}
