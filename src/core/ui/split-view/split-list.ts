import { computed, shallowReactive, shallowRef, type InjectionKey } from 'vue'
import type { Params } from '@/kernel/navigation/states'
import type { Visit } from '@/kernel/navigation/visit'

/** A link of the list, with its current target. */
export interface SplitLink {
  readonly element: Element
  readonly state: string
  readonly params: Params
  /** Whether the link opens only when the user wants it, such as one to a form. */
  readonly isManual: boolean
  /** Opens the link's screen; `unasked` when the list does so by itself. */
  open(unasked?: boolean): unknown
}

/** The links of a split view's list, and which of them is selected. */
export class SplitList {
  readonly #links = shallowReactive(new Set<SplitLink>())
  /** The link opened last, with its target at that time. */
  readonly #latest = shallowRef<{ link: SplitLink; state: string; params: Params }>()
  /** The link opened last or, after a reload of the list, the first one with the same target. */
  readonly #selected = computed(() => {
    const latest = this.#latest.value
    if (!latest || this.#links.has(latest.link)) return latest?.link
    return inPageOrder([...this.#links].filter((link) => leadsTo(link, latest))).at(0)
  })

  constructor(
    readonly visit: Visit,
    /** Moves the focus into the detail pane. */
    readonly enterPane: () => void,
  ) {}

  /** Whether there is anything that may open by itself. */
  get canOpen(): boolean {
    return !!this.#selected.value || this.#openable.length > 0
  }

  add(link: SplitLink) {
    this.#links.add(link)
  }

  remove(link: SplitLink) {
    this.#links.delete(link)
  }

  remember(link: SplitLink) {
    this.#latest.value = { link, state: link.state, params: link.params }
  }

  /** Whether the link is the one opened last, or its replacement after a reload. */
  isLatest(link: SplitLink): boolean {
    return link === this.#selected.value
  }

  get #openable(): SplitLink[] {
    return [...this.#links].filter(({ isManual }) => !isManual)
  }

  /**
   * Opens the link opened last; else the one at `position` (from 1), or the first when there are
   * fewer.
   */
  open(position = 1) {
    const links = inPageOrder(this.#openable)
    const chosen = position > links.length ? links[0] : links[(position || 1) - 1]
    ;(this.#selected.value ?? chosen)?.open(true)
  }
}

export const splitListKey: InjectionKey<SplitList> = Symbol('split list')

function leadsTo(link: SplitLink, { state, params }: Pick<SplitLink, 'state' | 'params'>) {
  const names = Object.keys({ ...link.params, ...params })
  return link.state === state && names.every((name) => isSameParam(link.params[name], params[name]))
}

/** A reloaded list passes new copies of its records, so these are compared by id or by value. */
function isSameParam(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (!a || !b || typeof a !== 'object' || typeof b !== 'object') return false
  return 'id' in a && 'id' in b ? a.id === b.id : JSON.stringify(a) === JSON.stringify(b)
}

function inPageOrder(links: SplitLink[]): SplitLink[] {
  return links.toSorted((a, b) => (isBefore(a.element, b.element) ? -1 : 1))
}

function isBefore(a: Element, b: Element): boolean {
  return !!(a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING)
}
