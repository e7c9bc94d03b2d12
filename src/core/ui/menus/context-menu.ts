import { shallowReactive, type ComputedRef, type InjectionKey } from 'vue'

/** An entry of a context menu: an action of the screen, or a link. */
export interface MenuEntry {
  content?: string
  /** Called on a click; takes precedence over `href`. The menu may wait for its promise. */
  action?: () => unknown
  href?: string
  /** The icon at the end. An action without one, or with "spinner", is disabled. */
  iconAction?: string
  /** The icon at the start. */
  iconDescription?: string
  ariaAction?: string
  /** For a switch: whether it is on. */
  pressed?: boolean
  ariaDescription?: string
  captureLink?: boolean
  autoLogin?: 'yes' | 'no' | 'check'
  closeOnClick?: boolean
  closeWhenDone?: boolean
  /** Marks the entry that refreshes or synchronises the page, which then shows no refresh button. */
  refreshes?: boolean
  /** Higher priorities come first. */
  priority?: number
}

/** An entry with a key, by which it keeps its element, and with it the focus, when others come or go. */
export interface ListedEntry {
  id: string
  entry: MenuEntry
}

/** The list that a menu's items add their entries to. */
export const entriesKey: InjectionKey<ComputedRef<ListedEntry[]>> = Symbol('context menu')

/** The entries of each header menu by visit id, for detail panes to merge into. */
export const headerMenus = shallowReactive(new Map<string, ListedEntry[]>())
