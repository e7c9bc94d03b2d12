import type { Component } from 'vue'

export type Params = Record<string, unknown>

/** A place in the application that can be opened by name. */
export interface ViewState {
  /** Such as `site.mod_forum`; the part before the last "." names the state around it. */
  name: string
  /** The address below that of the state around it, such as "/mod_forum". */
  path: string
  /** The screen, loaded when first shown. A state without one only groups others. */
  screen?: () => Promise<{ default: Component }>
  /** The parameters with their defaults. */
  params?: Params
  /** The screen surrounds the screens of the states below it, and stays while they change. */
  frame?: boolean
  /** Coming in from elsewhere leaves no way back. */
  clearsHistory?: boolean
}

/** Where a change of screen leads to. */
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

  /** The states around a state, nearest first. */
  around(name: string): ViewState[] {
    const parent = name.slice(0, Math.max(0, name.lastIndexOf('.')))
    if (!parent) return []
    const state = this.#states.get(parent)
    return [...(state ? [state] : []), ...this.around(parent)]
  }

  /** The address of a state; records, long texts and what is so by default do not stand in it. */
  address(name: string, params: Params = {}): string {
    const own = this.#states.get(name)
    const path = [...(own ? [own] : []), ...this.around(name)].reduceRight(
      (path, state) => path + state.path,
      '',
    )
    const simple = Object.entries(params).filter(
      ([key, value]) => isSimple(value) && value !== own?.params?.[key],
    )
    const query = new URLSearchParams(simple.map(([key, value]) => [key, String(value)]))
    return `#${path}${simple.length ? `?${query}` : ''}`
  }

  /** Reads an address such as "#/site/mod_forum?courseid=5". */
  find(address: string): Target | undefined {
    const [path, query = ''] = address.replace(/^#/, '').split('?')
    for (const state of this.#states.values()) {
      if (state.screen && !state.frame && this.address(state.name) === `#${path}`) {
        return { state: state.name, params: Object.fromEntries(new URLSearchParams(query)) }
      }
    }
    return undefined
  }
}

function isSimple(value: unknown): boolean {
  if (typeof value === 'string') return value !== '' && value.length <= 100
  return typeof value === 'number' || typeof value === 'boolean'
}
