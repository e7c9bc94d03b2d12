import { shallowReactive, shallowRef, type InjectionKey } from 'vue'
import type { Params } from '@/kernel/navigation/states'
import type { Visit } from '@/kernel/navigation/visit'

/** A link of the list, with what it leads to now. */
export interface SplitLink {
  readonly element: Element
  readonly state: string
  readonly params: Params
  open(): unknown
}

/** What a list knows of its links. */
export class SplitList {
  readonly #links = shallowReactive(new Set<SplitLink>())
  /** The link that was opened last, with what it led to then. */
  readonly #latest = shallowRef<{ link: SplitLink; state: string; params: Params }>()

  constructor(readonly visit: Visit) {}

  get hasLinks(): boolean {
    return this.#links.size > 0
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

  /** Whether the link is the one opened last, or stands in its place since the list was read anew. */
  isLatest(link: SplitLink): boolean {
    const latest = this.#latest.value
    if (!latest || latest.link === link) return !!latest
    return !this.#links.has(latest.link) && leadsTo(link, latest)
  }

  /**
   * Opens the link that was opened last. In the beginning that is the one at a position, counted from
   * 1, or the first one when there are not so many.
   */
  open(position = 1) {
    const links = [...this.#links].sort((a, b) => (isBefore(a.element, b.element) ? -1 : 1))
    const chosen = position > links.length ? links[0] : links[(position || 1) - 1]
    const latest = links.find((link) => this.isLatest(link))
    ;(latest ?? chosen)?.open()
  }
}

export const splitListKey: InjectionKey<SplitList> = Symbol('split list')

function leadsTo(link: SplitLink, { state, params }: Pick<SplitLink, 'state' | 'params'>) {
  const names = Object.keys({ ...link.params, ...params })
  return link.state === state && names.every((name) => link.params[name] === params[name])
}

function isBefore(a: Element, b: Element): boolean {
  return !!(a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING)
}
